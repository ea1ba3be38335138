// Models that our builder hasn't written, or whose plan doesn't tell all that its own would.
#include "foreign_model.h"

#include <cstring>

#include "cases/case.h"
#include "engine/cpu_plan.h"
#include "open_net.h"

namespace {
// Bytes are handed over as pointers to given and result, so both must live until the forward pass
// is over. The status goes into net for the test to check. Halves take the other path, with
// floats.
std::vector<float> run(OpenNet& net, const ForeignModel& m) {
    if (m.type != DataType::u8) return net.run({m.input});
    std::vector<uint8_t> given(m.input.begin(), m.input.end()), result(m.out.elements());
    Tarn_Net_SetInputData(net.net, 0, given.data());
    Tarn_Net_SetOutputData(net.net, 0, result.data());
    net.status = Tarn_Net_Forward(net.net, nullptr);
    return {result.begin(), result.end()};
}

TarnNet& graph_of(Blobs& model) { return *reinterpret_cast<TarnNet*>(model.graph.data()); }

constexpr uint32_t room = 64 << 10;           // bytes, for a tensor that has grown, or a caller's buffer

// Each tensor by itself, with room to grow, and so is the scratch.
Blobs with_room(Blobs model) {
    TarnNet& n = graph_of(model);
    TarnCpuNetState& plan = *at<TarnCpuNetState>(&n, n.net_state);
    // The places start at 8 and lie 65536 bytes apart, and the scratch that the layers share comes
    // behind them. Three offsets become 8, 65544 and 131080, with the scratch at 196616 and a size
    // of 4 x 65536 = 262144, as the leading 8 isn't counted.
    uint32_t next = 8;
    for (Word& place : entries(&n, plan.offsets)) place = next, next += room;
    plan.size = n.workspace_size = next - 8 + room;
    *at<TarnExtent>(&n, n.workspace_heap.storage) = {8, plan.size};
    for (const uint32_t tensor : entries(&n, n.tensors)) at<TarnTensor>(&n, tensor)->planned_size = room;
    for (const uint32_t layer : entries(&n, n.layers)) {
        const uint32_t state = at<TarnLayer>(&n, layer)->state;
        const TarnKernelRecord& kernel = *tarn_kernel_record(&n, state);
        if (kernel.place_scratch) kernel.place_scratch(at<std::byte>(&n, state), next, room);
    }
    return model;
}

Blobs without_sizes(Blobs model) {
    TarnNet& n = graph_of(model);
    for (const uint32_t tensor : entries(&n, n.tensors)) at<TarnTensor>(&n, tensor)->planned_size = 0;
    return model;
}

// As if the first run were to find them out.
Blobs without_inner_shapes(Blobs model) {
    // Only what layers put out loses its shape; the net's inputs keep theirs, so that the rest can
    // be worked out from them. model is a copy, and the caller's blobs stay whole.
    TarnNet& n = graph_of(model);
    for (const uint32_t layer : entries(&n, n.layers))
        for (const uint32_t output : entries(&n, at<TarnLayer>(&n, layer)->outputs))
            std::ranges::fill(at<TarnTensor>(&n, output)->dims, 1);
    return model;
}

// All outputs, one after the other, for inputs that have grown along one axis.
std::vector<std::byte> run_larger(OpenNet& opened, int axis) {
    TarnNet* const n = opened.net;
    // Each output has 65536 bytes of its own, zeroed at first, so that bytes which no layer writes
    // compare equal between two runs.
    std::vector<std::byte> given(room), results(size_t{room} * n->outputs.size);
    for (size_t i = 0; i < room / 4; ++i) {
        const float value = float(i % 7);
        std::memcpy(&given[4 * i], &value, sizeof value);
    }
    for (uint32_t i = 0; i < n->inputs.size; ++i) {
        int32_t dims[dimensions];
        // Starts from the shape in the input's own layer and adds 1 on the axis, for every input
        // alike: 1 x 4 x 5 x 6 becomes 1 x 4 x 6 x 6 for axis 2.
        std::memcpy(dims, at<TarnEdgeLayer>(n, entries(n, n->inputs)[i])->dims, sizeof dims);
        ++dims[axis];
        Tarn_Net_SetInputShape(n, i, dims);
        Tarn_Net_SetInputData(n, i, given.data());
    }
    for (uint32_t i = 0; i < n->outputs.size; ++i) Tarn_Net_SetOutputData(n, i, &results[i * room]);
    opened.status = Tarn_Net_Forward(n, nullptr);
    return results;
}
}

TEST(ForeignModels, RunAsTheirPlannerMeant) {
    for (const uint32_t build : {36u, 400u})                  // the older one counts places from 0
        for (const ForeignModel& m : foreign_models(build)) {
            SCOPED_TRACE(m.name + ", build " + std::to_string(build));
            for (const Blobs& model : {m.blobs, without_inner_shapes(m.blobs)}) {
                OpenNet net(model);
                // The first check is of the last opening, the second of the run. Later lives begin
                // with a net that has already run and been closed.
                for (int life = 0; life < 3; ++life) {
                    ASSERT_EQ(net.status, tarn_ok);
                    EXPECT_EQ(run(net, m), m.output);
                    EXPECT_EQ(net.status, tarn_ok);
                    net.close();
                    net.open();
                }
            }
        }
}

TEST(ForeignModels, AnInputBeyondThePlanIsRefusedOrRunsRight) {
    int right = 0;
    for (const Family& family : families) {
        if (family.only_on.value_or(Backend::cpu) != Backend::cpu) continue;
        for (const Case& c : family.cases()) {
            if (c.types.empty()) continue;
            Net net(c.types[0]);
            net.also_check(c.describe(net));
            for (const Value& result : net.results) net.b.output(result);
            const auto has_kernel = [&](const Operator* op) { return has_cpu_kernel(*op, net.type); };
            const auto applies = [&](const auto& r) { return r.backend == Backend::cpu && r.type == net.type; };
            const bool runs = std::ranges::all_of(net.b.operators(), has_kernel);
            // Leaves out what the CPU can't run or is expected to refuse for this type, so that a
            // refusal below comes from the grown shape.
            if (!runs || std::ranges::any_of(c.refusals, applies)) continue;
            const Blobs model = net.b.finish(Backend::cpu);
            const bool deep = net.b.shape(net.inputs[0]).d > 1;
            for (int axis = 0; axis < (deep ? 5 : 4); ++axis) {
                OpenNet tight(without_sizes(model)), roomy(with_room(model));
                const std::vector<std::byte> result = run_larger(tight, axis);
                // A refusal is a fair answer. If the net does run, its bytes must equal those of
                // the roomy one, where every place has room to grow.
                if (tight.status) continue;
                EXPECT_EQ(result, run_larger(roomy, axis)) << c.name << ", axis " << axis;
                EXPECT_EQ(roomy.status, tarn_ok) << c.name;
                ++right;
            }
        }
    }
    // Without this the test would pass even if every grown shape were refused.
    EXPECT_GT(right, 0);
}
