#include "test_net.h"

#include "ops/convolution/convolution.h"
#include "ops/elements/elements.h"
#include "ops/movement/movement.h"
#include "ops/normalisation/normalisation.h"
#include "ops/windows/windows.h"

TestNet::TestNet(Backend backend) {
    const auto x = b.input({1, 3, 20, 24}), y = b.input({1, 4, 10, 12});
    const auto a = conv(b, x, {.kernel = 3, .stride = 2, .pad = 1, .act = Act::relu, .direct = true},
                        fractions(4 * 27, 1), fractions(4, 2));
    const auto sum = eltwise(b, {a, y}, Combine::sum);
    const auto wide = deconv(b, sum, {.kernel = 2, .stride = 2}, fractions(4 * 6 * 4, 3));
    b.output(softmax(b, concat(b, {wide, resize_bilinear(b, sum, {20, 24}, Samples::at_corners)})));
    b.output(pool(b, a, {.window = 3, .stride = 2, .pad = 1, .rounding = PoolRounding::up}));
    b.output(conv(b, y, {.kernel = 1}, fractions(8, 4)));
    model = b.finish(backend);
    inputs = {fractions(3 * 20 * 24, 5), fractions(4 * 10 * 12, 6)};
}

std::vector<float> run_all(OpenNet& opened, const TestNet& net, const std::function<int()>& forward) {
    std::vector<std::vector<float>> results;
    for (uint32_t i = 0; i < 2; ++i) Tarn_Net_SetInputData(opened.net, i, const_cast<float*>(net.inputs[i].data()));
    for (uint32_t i = 0; i < 3; ++i) {
        int32_t dims[4] = {1, 1, 1, 1};
        Tarn_Net_GetOutputDims(opened.net, i, dims, 4);
        results.emplace_back(size_t(dims[0] * dims[1] * dims[2] * dims[3]), -1);
        Tarn_Net_SetOutputData(opened.net, i, results.back().data());
    }
    EXPECT_EQ(forward ? forward() : Tarn_Net_Forward(opened.net, nullptr), 0);
    std::vector<float> all;
    for (const auto& result : results) all.insert(all.end(), result.begin(), result.end());
    return all;
}

void expect_damaged_headers_refused(const TestNet& net) {
    struct HeaderDamage {
        const char* what;
        int status;
        void (*apply)(TarnNet&, uint32_t& graph, uint32_t& weights, uint32_t& workspace);
    };
    const HeaderDamage damages[] = {
        {"nothing", tarn_ok, [](TarnNet&, uint32_t&, uint32_t&, uint32_t&) {}},
        {"version", tarn_mismatch, [](TarnNet& n, uint32_t&, uint32_t&, uint32_t&) { n.version[1] = 3; }},
        {"model", tarn_mismatch, [](TarnNet& n, uint32_t&, uint32_t&, uint32_t&) { ++n.model_id; }},
        {"a header cut off", tarn_no_room, [](TarnNet&, uint32_t& g, uint32_t&, uint32_t&) { g = 159; }},
        {"weights cut off", tarn_no_room, [](TarnNet&, uint32_t&, uint32_t& w, uint32_t&) { w = 127; }},
        {"a block too small", tarn_no_room, [](TarnNet& n, uint32_t& g, uint32_t&, uint32_t&) { g = n.size - 1; }},
        {"weights too few", tarn_no_room,
         [](TarnNet& n, uint32_t&, uint32_t& w, uint32_t&) { w = n.weights_size - 1; }},
        {"a workspace too small", tarn_mismatch,
         [](TarnNet& n, uint32_t&, uint32_t&, uint32_t& w) { w = n.workspace_size - 1; }},
        {"an arena beyond the end", tarn_mismatch,
         [](TarnNet& n, uint32_t&, uint32_t&, uint32_t&) { n.arena_start = n.size; }},
        {"an arena in the header", tarn_mismatch,
         [](TarnNet& n, uint32_t&, uint32_t&, uint32_t&) { n.arena_start = 160; }},
        {"too many extents", tarn_mismatch,
         [](TarnNet& n, uint32_t&, uint32_t&, uint32_t&) { n.free_count = 0x20000001; }},
        {"no extent", tarn_mismatch, [](TarnNet& n, uint32_t&, uint32_t&, uint32_t&) { n.free_count = 0; }},
        {"a block smaller than its header", tarn_mismatch,
         [](TarnNet& n, uint32_t&, uint32_t&, uint32_t&) { n.size = 0; }},
        {"layers outside", tarn_mismatch,
         [](TarnNet& n, uint32_t&, uint32_t&, uint32_t&) { n.layers.offset = n.size; }},
        {"back end", tarn_no_backend,
         [](TarnNet& n, uint32_t&, uint32_t&, uint32_t&) { n.backend = TarnBackendId(5); }},
        {"a state that is none", tarn_bad_argument,
         [](TarnNet& n, uint32_t&, uint32_t&, uint32_t&) { *at<Word>(&n, n.net_state) = named_by_id | 0x6b; }},
        {"a kernel that isn't built", tarn_bad_argument,
         [](TarnNet& n, uint32_t&, uint32_t&, uint32_t&) {
             *at<Word>(&n, at<TarnLayer>(&n, entries(&n, n.layers)[0])->state) = named_by_id | 0x34e;
         }},
    };
    for (const HeaderDamage& damage : damages) {
        std::vector<std::byte> block = net.model.graph,
                               workspace(reinterpret_cast<const TarnNet*>(block.data())->workspace_size);
        uint32_t graph = uint32_t(block.size()), weights = uint32_t(net.model.weights.size()),
                 work = uint32_t(workspace.size());
        damage.apply(*reinterpret_cast<TarnNet*>(block.data()), graph, weights, work);
        block.resize(graph);
        block.shrink_to_fit();                                  // so that the sanitizer sees a step too far
        const std::vector<std::byte> data(net.model.weights.begin(), net.model.weights.begin() + weights);
        TarnNet* made = reinterpret_cast<TarnNet*>(1);
        EXPECT_EQ(Tarn_Net_Create(&made, block.data(), graph, data.data(), weights, workspace.data(), work, nullptr),
                  damage.status)
            << damage.what;
        EXPECT_EQ(made != nullptr, damage.status == tarn_ok) << damage.what;
        if (made) Tarn_Net_Release(made);
    }
}

std::vector<Damage> damages_of_any_model() {
    static const auto add_scalar = [](TarnNet& n, uint32_t place) {       // in the room of a list that is still empty
        n.scalar_values = {n.partial_inputs.capacity, 1, n.partial_inputs.offset};
        n.partial_inputs = {};
        entries(&n, n.scalar_values)[0] = place;
    };
    return {
        {"nothing: a scalar for a layer's parameter", tarn_ok,
         [](TarnNet& n) { add_scalar(n, entries(&n, n.layers)[0] + 32); }},
        {"a scalar for a layer's inputs", tarn_mismatch,
         [](TarnNet& n) { add_scalar(n, entries(&n, n.layers)[0] + 16); }},
        {"a scalar for a caller's pointer", tarn_mismatch,
         [](TarnNet& n) { add_scalar(n, entries(&n, n.inputs)[0] + 36); }},
        {"a layer outside", tarn_mismatch, [](TarnNet& n) { entries(&n, n.layers)[0] = n.size; }},
        {"a layer that comes twice", tarn_mismatch,
         [](TarnNet& n) { entries(&n, n.layers)[0] = entries(&n, n.layers)[1]; }},
        {"an output among the inner layers", tarn_mismatch,
         [](TarnNet& n) { std::swap(entries(&n, n.layers)[0], entries(&n, n.outputs)[0]); }},
        {"a layer before the one that it reads from", tarn_mismatch,
         [](TarnNet& n) { std::swap(entries(&n, n.layers)[0], entries(&n, n.layers)[1]); }},
        {"a list outside", tarn_mismatch, [](TarnNet& n) { inner_layer(n, 1).inputs.value = n.size - 4; }},
        {"a list as long as the block", tarn_mismatch, [](TarnNet& n) { inner_layer(n, 1).inputs.count = n.size / 4; }},
        {"a layer for a tensor", tarn_mismatch,
         [](TarnNet& n) { inner_layer(n, 2).inputs.value = entries(&n, n.layers)[0]; }},
        {"a tensor that two layers write", tarn_mismatch,
         [](TarnNet& n) { inner_layer(n, 1).outputs.value = inner_layer(n, 0).outputs.value; }},
        {"an input that leads nowhere", tarn_mismatch,
         [](TarnNet& n) { at<TarnLayer>(&n, entries(&n, n.inputs)[0])->outputs.count = 0; }},
        {"another operator's kernel", tarn_bad_argument,
         [](TarnNet& n) { *at<Word>(&n, inner_layer(n, 0).state) = *at<Word>(&n, inner_layer(n, 2).state); }},
        {"a place that isn't in the plan", tarn_mismatch,
         [](TarnNet& n) { only_tensor(n, inner_layer(n, 0).outputs).slot = 99; }},
        {"weights beyond their end", tarn_bad_argument,
         [](TarnNet& n) { only_tensor(n, inner_layer(n, 2).constants).data = n.weights_size - 8; }},
        {"an input without rows", tarn_bad_argument,
         [](TarnNet& n) { at<TarnEdgeLayer>(&n, entries(&n, n.inputs)[0])->dims[dim_h] = 0; }},
        {"a stride without end", tarn_bad_argument, [](TarnNet& n) { parameter(n, 0, 64) = INT32_MAX; }},
        {"a new shape that nobody has announced", 4,
         [](TarnNet& n) { n.flags = 0, at<TarnEdgeLayer>(&n, entries(&n, n.inputs)[0])->dims[dim_h] = 1000; }},
        {"pointers, and a workspace to free", tarn_ok,
         [](TarnNet& n) {
             n.flags |= owns_workspace | runs_partially;
             n.external = only_tensor(n, inner_layer(n, 0).outputs).host =
                 only_tensor(n, inner_layer(n, 2).constants).host = &n;
         }},
    };
}

void expect_statuses(const TestNet& net, const std::vector<Damage>& damages) {
    const std::vector<float> input(3 * 20 * 24);
    std::vector<float> result(10 * 20 * 24);
    for (const Damage& damage : damages) {
        Blobs model = net.model;
        damage.apply(*reinterpret_cast<TarnNet*>(model.graph.data()));
        OpenNet opened(model);
        if (opened.net) {
            for (uint32_t i = 0; i < 2; ++i) Tarn_Net_SetInputData(opened.net, i, const_cast<float*>(input.data()));
            for (uint32_t i = 0; i < 3; ++i) Tarn_Net_SetOutputData(opened.net, i, result.data());
            opened.status = Tarn_Net_Forward(opened.net, nullptr);
        }
        EXPECT_EQ(opened.status, damage.status) << damage.what;
    }
}
