// The life of a net on OpenCL: its plan, changing shapes, other nets beside it, a device that fails, a damaged model.
#include <future>

#include "../test_net.h"
#include "engine/external.h"
#include "engine/opencl/device.h"
#include "ops/convolution/convolution.h"
#include "ops/elements/elements.h"
#include "ops/matrix/matrix.h"
#include "ops/movement/movement.h"
#include "ops/normalisation/normalisation.h"
#include "ops/windows/windows.h"
#include "pool.h"
#include "runs.h"
#include "support/opencl.h"

namespace {
// The smaller planes have odd sides, so halving them has to round: 21 × 37 becomes 11 × 19 and
// then 6 × 10, where the planned 48 × 64 divides evenly down to 12 × 16.
constexpr Shape planned = {2, 3, 48, 64}, smaller = {2, 3, 21, 37};

// Every operator, in branches that meet again at a size that doesn't depend on the input's.
Blobs large_model(Backend backend, DataType type = DataType::f32) {
    NetBuilder b(type);
    unsigned seed = 0;
    // The seed grows with each call and starts anew with each model, so layers differ from one
    // another while the models for the CPU and for OpenCL get the same weights. Dividing by the
    // root of the number of terms keeps values from growing or fading along the chain, which
    // matters for halves: 27 terms are scaled by about 0.38.
    const auto weights = [&](size_t outputs, size_t terms) {
        std::vector<float> values = fractions(outputs * terms, ++seed);
        for (float& value : values) value *= 2 / std::sqrt(float(terms));
        return values;
    };
    const std::vector<float> bias = weights(8, 1), slopes = weights(8, 1);
    const PoolOptions halving = {.kind = PoolKind::average, .window = 2, .stride = 2, .rounding = PoolRounding::up};
    Tensor x = conv(b, b.input(planned), {.kernel = 3, .pad = 1, .act = Act::relu}, weights(8, 27), bias);
    std::vector<Tensor> branches = {depth_to_space(b, x, 2)};
    for (int level = 0; level < 2; ++level) {
        // Eight groups over eight channels: each output sees one channel, hence 9 terms. The
        // convolution after the shuffle is the one that mixes channels, with 8 terms for its 1 × 1
        // kernel.
        Tensor y = conv(b, x, {.kernel = 3, .pad = 1, .groups = 8, .act = Act::relu6}, weights(8, 9));
        y = conv(b, shuffle_channel(b, y, 2), {.act = Act::prelu, .slopes = slopes}, weights(8, 8), bias);
        const Tensor means = pool(b, y, {.kind = PoolKind::average, .whole_plane = true});
        // x is read again after y has been made from it, and y is read by three layers, so the
        // plan has to keep both in memory across the layers between. The means are one value per
        // channel and are spread over y's plane.
        x = eltwise(b, {x, eltwise(b, {means, y}, Combine::product), y}, Combine::sum);
        x = level ? pool(b, x, halving)
                  : conv(b, x, {.kernel = 3, .stride = 2, .pad_mode = PadMode::same}, weights(8, 72));
    }
    // The four pads differ by side, so a mix-up of sides would shift or resize the result. The
    // branches end with 2, 2, 8 and 3 channels, in the order of the list.
    branches.push_back(deconv(b, x, {.kernel = 3, .stride = 2, .pad = {2, 1, 0, 1}, .act = Act::relu}, weights(2, 72)));
    branches.push_back(pool(b, scale(b, x, slopes, bias), {.window = 3, .stride = 2, .pad_mode = PadMode::same}));
    branches.push_back(softmax(b, deconv(b, x, {.kernel = 2, .stride = 2}, weights(3, 32))));
    // With all branches at 9 × 13 they can be joined along the channels, and the output has the
    // same shape, 2 × 15 × 9 × 13, for the planned input and for the smaller one.
    for (Tensor& branch : branches) branch = resize_bilinear(b, branch, {9, 13}, Samples::in_the_middle);
    b.output(concat(b, branches));
    return b.finish(backend);
}

// Constants, a temporary, weights that are laid out anew and both conversions, in few calls.
Blobs small_model() {
    NetBuilder b(DataType::f16);
    const ConvOptions whole_plane = {.kernel = {1, 3}, .pad = {0, 1, 0, 0}, .groups = 2};
    // The only pad is one column on the left, so each group yields a single value: 0 × 1 + 1 × 2 +
    // 2 × 3 = 8 for the first, and 0 × 4 + 3 × 5 + 4 × 6 = 39 for the second.
    b.output(conv(b, b.input({1, 2, 1, 2}), whole_plane, std::vector<float>{1, 2, 3, 4, 5, 6}));
    return b.finish(Backend::opencl);
}
const std::vector<float> small_input = {1, 2, 3, 4}, small_result = {8, 39};

// Opens, runs and closes the model once for each call that it makes, with that call failing; then with the next one
// too, for what is tried twice. Each run has an input of its own: an old result isn't right.
void fail_each_call(const Blobs& model, std::vector<float> input) {
    std::vector<std::vector<float>> inputs, wanted;
    // The right results are gathered before any call is made to fail, each from a net of its own.
    for (int i = 0; i < 3; ++i) {
        std::ranges::rotate(input, input.begin() + 1);
        inputs.push_back(input);
        wanted.push_back(OpenNet(model).run({input}));
    }
    // Not necessarily zero: a caller that holds a ClReference keeps objects alive throughout. What
    // counts is that every round comes back to this number.
    const int at_rest = test_opencl::objects();
    std::vector<float> result;
    const auto forward = [&](TarnNet* net, size_t i) {
        result.assign(wanted[i].size(), 0);
        Tarn_Net_SetInputData(net, 0, inputs[i].data());
        Tarn_Net_SetOutputData(net, 0, result.data());
        return Tarn_Net_Forward(net, nullptr);
    };
    for (const int in_a_row : {1, 2}) {
        bool has_failed = true;
        // The number of calls isn't known beforehand. The loop goes on until a round makes fewer
        // than n calls, so that nothing was left to fail; a model with 40 calls would take 41
        // rounds.
        for (int n = 1; has_failed; ++n) {
            SCOPED_TRACE(testing::Message() << "call " << n << ", " << in_a_row << " in a row");
            test_opencl::fail_call(n, in_a_row);
            OpenNet opened(model);
            // Opening may fail once per failing call, so with two in a row it may take a third
            // attempt. A failed attempt must already have given back all that it had created,
            // before the next one starts.
            for (int tries = 0; opened.status && tries < in_a_row; ++tries) {
                ASSERT_EQ(test_opencl::objects(), at_rest);
                opened.open();
            }
            ASSERT_EQ(opened.status, 0);
            int status = 0;
            for (size_t i = 0; i < inputs.size(); ++i) {
                status = forward(opened.net, i);
                // Either the failure is reported or the numbers are right; a wrong result with
                // status 0 is the one thing that isn't accepted. The equality is exact, as the
                // wanted values come from the same kernels.
                EXPECT_TRUE(status || result == wanted[i]) << "run " << i;
            }
            // Only a failure of the last run leads here. The failing calls are used up after a few
            // attempts, so the same open net has to recover without being opened again.
            for (int tries = 0; status && tries < 3; ++tries) status = forward(opened.net, 0);
            EXPECT_EQ(status, 0) << "a failure lasts";
            opened.close();
            ASSERT_EQ(test_opencl::objects(), at_rest);
            // Asked after close(), so the calls that release things are counted and get their turn
            // to fail as well. An argument of 0 stops the failing and returns the number of calls
            // since the last setting.
            has_failed = test_opencl::fail_call(0) >= n;
        }
    }
}

TarnClNetState& pool_of(TarnNet& net) { return *at<TarnClNetState>(&net, net.net_state); }
// The pool's list holds places within the graph, not pointers; each leads to a scratch entry whose
// tensor describes the buffer. Changes made through the reference go straight into the model's
// bytes.
TarnTensor& buffer_of(TarnNet& net, size_t i) {
    return at<TarnClScratch>(&net, entries(&net, pool_of(net).pool)[i])->tensor;
}
}

TEST(OpenClModel, IsWrittenWithoutADevice) {
    // Sets the count of calls back to zero, so that the same question after building shows whether
    // the builder touched OpenCL at all.
    test_opencl::fail_call(0);
    Blobs model = large_model(Backend::opencl);
    EXPECT_EQ(test_opencl::fail_call(0), 0);
    TarnNet& graph = *graph_of(model);
    EXPECT_GE(graph.layers.size, 25u);
    // Tensors whose lives don't overlap share a buffer: fewer than one buffer for two tensors
    // shows that the plan does reuse memory.
    EXPECT_LT(2 * pool_of(graph).pool.size, graph.tensors.size);
    EXPECT_EQ(graph.workspace_size, 512u);
    // Where no OpenCL is expected, the second attempt has to give the same answer as the first: a
    // failed search for the library mustn't leave something behind that looks like success.
    for (int i = 0; i < 2 && !opencl_expected; ++i) EXPECT_EQ(OpenNet(model).status, tarn_no_opencl);
}

TEST(OpenClModel, EqualsTheCpuAtEverySizeOnTwoThreads) {
    NEEDS_OPENCL();
    OpenNet on_cpu(large_model(Backend::cpu));
    const std::vector<float> wanted = run_at(on_cpu, planned), wanted_smaller = run_at(on_cpu, smaller);
    // Runs on two threads at once. It shares only the wanted values, which are finished before the
    // threads start and are just read, while each run builds and opens a net of its own.
    const auto run = [&](DataType type, float tolerance) {
        OpenNet opened(large_model(Backend::opencl, type));
        ASSERT_EQ(opened.status, 0);
        fill_pool_with_nan(opened.net);
        const std::vector<float> first = run_at(opened, planned);
        expect_near(first, wanted, tolerance);
        expect_near(run_at(opened, smaller), wanted_smaller, tolerance);
        EXPECT_EQ(run_at(opened, planned), first);
        // Each goes beyond the plan in one dimension only: 49 rows instead of 48, or a batch of 3
        // instead of 2. The second has far fewer elements than planned and is still refused, so
        // the limit holds for each dimension and not for the total.
        for (const Shape& larger : {Shape{2, 3, 49, 64}, Shape{3, 3, 21, 37}}) {
            run_at(opened, larger);
            EXPECT_EQ(opened.status, tarn_bad_argument);
        }
        opened.close();
        opened.open();
        // A refused shape must not outlast the net: opened anew, it starts from the planned shape
        // and repeats its first result to the bit.
        EXPECT_EQ(run_at(opened, planned), first);
    };
    {
        const ClReference keeps_the_programs;
        // Both threads open, run and close nets of f32 at the same time. The future is waited for
        // before the run with f16, which therefore has the device to itself.
        std::future<void> other = std::async(std::launch::async, run, DataType::f32, 1e-4f);
        run(DataType::f32, 1e-4f);
        other.get();
        run(DataType::f16, 1e-2f);             // rounding adds up along the chain
    }
    // The block above has to end first, since the reference in it keeps objects alive.
    EXPECT_EQ(test_opencl::objects(), 0);
}

TEST(OpenClModel, APartEqualsTheWhole) {
    NEEDS_OPENCL();
    const ClReference runtime;
    const TestNet net(Backend::opencl), twin;
    OpenNet opened(net.model), on_cpu(twin.model);
    const std::vector<float> whole = run_all(opened, net);
    expect_near(whole, run_all(on_cpu, twin));
    const uint32_t input = 1, output = 2;
    std::vector<float> last_alone = whole;
    // Of all outputs, laid end to end, only the last 2 × 10 × 12 values belong to the one asked
    // for. The others aren't computed and are expected to read -1.
    std::fill(last_alone.begin(), last_alone.end() - 2 * 10 * 12, -1);
    ASSERT_EQ(Tarn_Net_PlanPartialRun(opened.net, &input, 1, &output, 1), 0);
    EXPECT_EQ(run_all(opened, net), last_alone);

    for (const uint32_t bytes : {16, 0}) {     // room for a pointer, or for nothing
        Blobs model = net.model;
        graph_of(model)->workspace_size = bytes;
        if (!bytes) without_workspace(model);
        OpenNet cramped(model);
        // A plan that finds no room is refused without harm: the net goes on to run as a whole,
        // with the same values as before.
        EXPECT_EQ(Tarn_Net_PlanPartialRun(cramped.net, &input, 1, &output, 1), tarn_no_plan);
        EXPECT_EQ(run_all(cramped, net), whole);
    }
}

TEST(OpenClModel, EveryCallMayFail) {
    NEEDS_OPENCL();
    // No ClReference is held here, so each net has to set up the runtime for itself and those
    // calls fail in their turn too. The model is kept small because each call costs a round of its
    // own.
    fail_each_call(small_model(), small_input);
    EXPECT_EQ(test_opencl::objects(), 0);
}

// The output's rows have a gap behind them: it is mapped, as the input is.
TEST(OpenClModel, AFailedCallIsToldOrDoesNoHarm) {
    NEEDS_OPENCL();
    const ClReference keeps_the_programs;
    const std::vector<float> weights = fractions(4 * 27, 1);
    for (const DataType type : {DataType::f32, DataType::f16}) {
        NetBuilder b(type);
        const Tensor x = conv(b, b.input({1, 3, 9, 11}), {.kernel = 3, .pad = 1}, weights);
        // The sum below needs x after this layer has read it, so the result can't simply be
        // written over its input.
        const Tensor y = conv(b, x, {.act = Act::relu}, Floats(weights).first(16));
        b.output(softmax(b, pool(b, eltwise(b, {x, y}, Combine::sum), {.window = 3})));
        fail_each_call(b.finish(Backend::opencl), fractions(3 * 9 * 11, 2));
    }
}

// At the smaller shape rows have gaps, so both edges are mapped; at the other, each is copied in one run.
TEST(OpenClModel, MemoryThatStaysMappedHoldsNoResult) {
    NEEDS_OPENCL();
    const ClReference keeps_the_programs;
    constexpr Shape whole = {1, 1, 4, 4}, with_gaps = {1, 1, 3, 3};
    NetBuilder b;
    b.output(conv(b, b.input(whole), {}, std::vector<float>{2}));
    const Blobs model = b.finish(Backend::opencl);
    // The net doubles its input, so after the run the doubled input is the wanted result. The
    // result starts as zeroes, and a run that reports success without delivering them is caught
    // here.
    const auto forward = [](OpenNet& opened, const Shape& shape) {
        std::vector<float> input = fractions(shape.elements(), 2), result(input.size());
        const int32_t dims[] = {shape.n, shape.c, shape.h, shape.w};
        Tarn_Net_SetInputShape(opened.net, 0, dims);
        Tarn_Net_SetInputData(opened.net, 0, input.data());
        Tarn_Net_SetOutputData(opened.net, 0, result.data());
        const int status = Tarn_Net_Forward(opened.net, nullptr);
        for (float& value : input) value *= 2;
        EXPECT_TRUE(status || result == input) << shape.w;
        return status;
    };
    const auto fail_each = [&](int in_a_row) {
        bool has_failed = true;
        for (int n = 1; has_failed; ++n) {
            SCOPED_TRACE(testing::Message() << "call " << n << ", " << in_a_row << " in a row");
            OpenNet opened(model);
            // Set after the net was opened, so that only calls of the first run fail, not those of
            // opening. The count is taken right after that run, which leaves the later ones
            // undisturbed.
            test_opencl::fail_call(n, in_a_row);
            forward(opened, with_gaps);
            has_failed = test_opencl::fail_call(0) >= n;
            // First the edges are copied, then mapped again: memory left mapped by the failed run
            // must neither hide the new input nor pass off old values as a result. Two attempts
            // may still fail, and the one after them must not.
            for (const Shape& shape : {whole, with_gaps}) {
                for (int tries = 0; tries < 2 && forward(opened, shape); ++tries) {}
                EXPECT_EQ(forward(opened, shape), 0) << "a failure lasts";
            }
        }
    };
    for (const int in_a_row : {1, 2}) {
        fail_each(in_a_row);
        // Lives until the end of the loop's body, so the first round runs without it and the
        // second one with it.
        const test_opencl::EndsAllMappings all_the_same;
        fail_each(in_a_row);
    }
}

TEST(OpenClModel, LayersWithMemoryOfTheirOwnLeaveNoneAfterAFailure) {
    NEEDS_OPENCL();
    const ClReference keeps_the_programs;
    const std::vector<float> weights = fractions(12, 1);
    NetBuilder b(DataType::f16);
    const Tensor x = b.input({1, 1, 3, 3});
    Tensor y = conv(b, x, {.kernel = 3, .pad = 1, .winograd_on_opencl = true}, Floats(weights).first(9));
    // The second convolution takes the net's input as its weights, so they have to be laid out at
    // each run and not once at opening, unlike the nine stored ones before it.
    y = instance_norm(b, conv(b, y, {.kernel = 3, .pad = 1}, x));
    b.output(top_k(b, lstm(b, y, weights, Floats(weights).first(4), Floats(weights).last(4)), 2)[0]);
    fail_each_call(b.finish(Backend::opencl), fractions(9, 2));
}

TEST(OpenClModel, DamagedModelsLeadNowhere) {
    NEEDS_OPENCL();
    const TestNet net(Backend::opencl);
    std::vector<Damage> damages = damages_of_any_model();
    for (Damage& damage : damages)             // a stride is part of a kernel's name
        if (damage.what == std::string("a stride without end")) damage.status = tarn_no_backend;
    // Static, so that the lambdas in the table can use them without capturing anything.
    static const auto result = [](TarnNet& n) -> TarnTensor& { return only_tensor(n, inner_layer(n, 0).outputs); };
    static const auto weights = [](TarnNet& n) -> TarnTensor& { return only_tensor(n, inner_layer(n, 0).constants); };
    // Each entry spoils one thing and names the status that opening or running has to give for it.
    // Two of them write to the same word, 260: an index just beyond the pool is a mismatch, while
    // UINT32_MAX says that there is no buffer and counts as lack of room.
    damages.insert(damages.end(), {
        {"a pool outside", tarn_mismatch, [](TarnNet& n) { pool_of(n).pool.offset = n.size; }},
        {"a buffer that is a tensor", tarn_mismatch,
         [](TarnNet& n) { entries(&n, pool_of(n).pool)[0] = entries(&n, n.tensors)[0]; }},
        {"a slot beyond the pool", tarn_mismatch,
         [](TarnNet& n) { at<TarnClSlot>(&n, entries(&n, pool_of(n).slots)[0])->buffer = pool_of(n).pool.size; }},
        {"a temporary beyond the pool", tarn_mismatch,
         [](TarnNet& n) { state_word(n, 0, 260) = pool_of(n).pool.size; }},
        {"a temporary without a buffer", tarn_no_room, [](TarnNet& n) { state_word(n, 0, 260) = UINT32_MAX; }},
        {"the CPU's kernel", tarn_bad_argument, [](TarnNet& n) { state_word(n, 0, 0) = named_by_id | 0x6d; }},
        {"the CPU's plan", tarn_bad_argument, [](TarnNet& n) { pool_of(n).record = named_by_id | 0x6a; }},
        {"no plan", tarn_mismatch, [](TarnNet& n) { n.net_state = 0; }},
        {"an input that does nothing", tarn_bad_argument,
         [](TarnNet& n) { *at<Word>(&n, at<TarnLayer>(&n, entries(&n, n.inputs)[0])->state) = named_by_id | 0x113; }},
        {"layers that do nothing", tarn_ok,
         [](TarnNet& n) {
             // The remainders pick three different layers: 275, 278 and 302 leave 2, 5 and 1 when
             // divided by 7. Layer 0 keeps its kernel.
             for (const uint32_t id : {0x113, 0x116, 0x12e}) state_word(n, id % 7, 0) = named_by_id | id;
         }},
        {"a buffer too small", tarn_no_room, [](TarnNet& n) { buffer_of(n, 0).extent[1] = 4; }},
        {"a buffer of no layout", tarn_no_room, [](TarnNet& n) { buffer_of(n, 1).layout = TarnLayout(21); }},
        {"rows longer than their pitch", tarn_no_room, [](TarnNet& n) { result(n).extent[0] = 8; }},
        {"planes beyond their buffer", tarn_no_room, [](TarnNet& n) { result(n).extent[1] = 1 << 30; }},
        {"a result of bytes", tarn_unsupported, [](TarnNet& n) { result(n).type = DataType::u8; }},
        {"weights for fewer outputs", tarn_bad_argument, [](TarnNet& n) { --weights(n).dims[dim_n]; }},
        {"weights of halves", tarn_bad_argument, [](TarnNet& n) { weights(n).type = DataType::f16; }},
        {"pads without their pass", tarn_bad_argument, [](TarnNet& n) { state_word(n, 0, 264) = 0; }},
        {"a border that there isn't", tarn_no_backend, [](TarnNet& n) { parameter(n, 0, 44) = 4; }},
        {"a broadcast that there isn't", tarn_bad_argument, [](TarnNet& n) { state_word(n, 1, 1204) = 3; }},
        {"planes for a vector", tarn_bad_argument, [](TarnNet& n) { state_word(n, 1, 1204) = 1; }},
        {"pointers in states", tarn_ok,
         [](TarnNet& n) {
             // A stored model may carry leftovers in words that hold pointers while a net is open.
             // The status stays tarn_ok only if these are replaced or ignored, and not followed.
             const uint32_t edge = at<TarnLayer>(&n, entries(&n, n.inputs)[0])->state;
             for (const uint32_t place : {4, 156, 188, 196, 200}) *at<Word>(&n, edge + place) = 99999;
             for (const uint32_t place : {4, 40, 76, 228}) state_word(n, 0, place) = 99999;
             state_word(n, 1, 4 + 6 * 72) = 99999;
             buffer_of(n, 0).device = &n;
         }},
    });
    {
        const ClReference runtime;
        expect_damaged_headers_refused(net);
        expect_statuses(net, damages);
    }
    EXPECT_EQ(test_opencl::objects(), 0);
}

TEST(OpenClModel, TakesOptionsAndAWorkspaceOfTheEngines) {
    NEEDS_OPENCL();
    Blobs model = small_model();
    const uint32_t graph_size = uint32_t(model.graph.size()), weights_size = uint32_t(model.weights.size());
    TarnNetConfig config;
    Tarn_Config_Init(&config, sizeof config);
    std::vector<float> input = small_input, result(2);
    TarnNet* net = nullptr;
    ASSERT_EQ(Tarn_Net_CreateEx(&net, model.graph.data(), graph_size, model.weights.data(), weights_size, &config), 0);
    Tarn_Net_SetInputData(net, 0, input.data());
    Tarn_Net_SetOutputData(net, 0, result.data());
    EXPECT_EQ(Tarn_Net_Forward(net, &config), 0);
    EXPECT_EQ(result, small_result);
    Tarn_Config_EnableFlag(&config);
    // The flag is looked at on each run: the same net and data worked a moment ago with the same
    // options.
    EXPECT_EQ(Tarn_Net_Forward(net, &config), tarn_unsupported);
    EXPECT_EQ(Tarn_Net_Release(net), 0);
    EXPECT_EQ(Tarn_Net_Forward(net, nullptr), tarn_no_data);

    graph_of(model)->flags &= ~has_extension;
    // The workspace has the size that the graph itself asks for, so the refusal isn't for lack of
    // room. The options still carry the flag set above.
    std::vector<std::byte> workspace(graph_of(model)->workspace_size);
    EXPECT_EQ(Tarn_Net_Create(&net, model.graph.data(), graph_size, model.weights.data(), weights_size,
                              workspace.data(), uint32_t(workspace.size()), &config),
              tarn_unsupported);
    EXPECT_EQ(test_opencl::objects(), 0);
}

TEST(OpenClModel, AnExternalObjectGetsACopyThatEndsWithTheNet) {
    NEEDS_OPENCL();
    struct {
        TarnExternal head = {};
        std::array<uint32_t, 3> slot_and_value = {0, 0, 42};
    } object, copy;
    object.head.size = sizeof object;
    object.head.device_flags = TarnExternal::wants_device_copy;
    // Only four bytes before the end of the object, which is too close for the slot that is to
    // take the device's copy. Right behind the head, as set further down, there are two words for
    // it, with the 42 following.
    object.head.device_copy = sizeof object - 4;
    NetBuilder b;                              // no constants
    b.output(b.input({1, 1, 1, 4}));
    OpenNet opened(b.finish(Backend::opencl));
    // Nothing has been attached yet, so there is nothing to finish.
    EXPECT_EQ(Tarn_Net_FinalizeDevice(opened.net), tarn_unsupported);
    EXPECT_EQ(Tarn_Net_AttachExternal(opened.net, &object, nullptr), tarn_bad_argument);
    object.head.device_copy = sizeof object.head;
    ASSERT_EQ(Tarn_Net_AttachExternal(opened.net, &object, nullptr), 0);
    EXPECT_EQ(Tarn_Net_FinalizeDevice(opened.net), 0);
    // Cleared, so that a 42 found afterwards can only have come from the device.
    copy.slot_and_value = {};
    const ClPitches one_row = {sizeof copy, sizeof copy, sizeof copy};
    EXPECT_EQ(tarn_cl_mem_read({1, sizeof copy}, tarn_cl_external_memory(opened.net), one_row, &copy, one_row), 0);
    EXPECT_EQ(copy.slot_and_value[2], 42u);
    opened.close();
    // On closing, the net takes its handle out of the object again, and the object's own value is
    // left as it was.
    EXPECT_EQ(object.slot_and_value, (std::array<uint32_t, 3>{0, 0, 42}));
    EXPECT_EQ(test_opencl::objects(), 0);
}

TEST(OpenClModel, WithImagesConstantsArriveButNoKernel) {
    NEEDS_OPENCL();
    const std::vector<float> values = fractions(2 * 3 * 9, 1);
    NetBuilder b;
    b.output(conv(b, b.input({1, 3, 5, 5}), {.kernel = 3}, values));
    for (const char* const vendor : {"Intel", "QUALCOMM"})
        for (const TarnLayout layout : {TarnLayout::plain, TarnLayout(1)})
            for (const uint32_t shared_bytes : {0, 4096}) {
                const test_opencl::Disguise disguise({vendor});
                Blobs model = b.finish(Backend::opencl);
                TarnNet& graph = *graph_of(model);
                graph.shared_buffer = shared_bytes;
                only_tensor(graph, inner_layer(graph, 0).constants).layout = layout;
                // Each constant gets an offset of its own, in steps of 1024 bytes, for the case
                // that they share one buffer of 4096.
                for (uint32_t place = 0; const uint32_t constant : entries(&graph, inner_layer(graph, 0).constants))
                    at<TarnTensor>(&graph, constant)->alias = place += 1024;
                EXPECT_EQ(OpenNet(model).status, tarn_no_backend);

                state_word(graph, 0, 0) = named_by_id | 0x113;       // so that the net lives
                const OpenNet opened(model);
                ASSERT_EQ(opened.status, 0);
                const TarnTensor& weights = only_tensor(*opened.net, inner_layer(*opened.net, 0).constants);
                // Asked of the tensor rather than computed: in the plain layout a row has its 9
                // elements, in the other one it is padded to 12. The read below skips that padding
                // and packs the 2 × 3 rows of 9 tightly, so both layouts give back the same 54
                // values.
                const uint32_t row = tarn_cl_tensor_row_pitch(&weights), plane = tarn_cl_tensor_plane_size(&weights);
                std::vector<float> read(values.size());
                tarn_cl_mem_read({4, 9, 3, 1, 2}, tarn_cl_tensor_memory(weights), {row, plane, plane}, read.data(),
                                 {9, 27, 27});
                EXPECT_EQ(read, values);
                EXPECT_EQ(row, layout == TarnLayout::plain ? 9u : 12u);
            }
    EXPECT_EQ(test_opencl::objects(), 0);
}
