/*
 * Builds small models in memory, opens them as nets on the CPU and compares their outputs,
 * statuses and memory plans with what is known of them. The usual path is that a NetBuilder
 * describes layers, finish() turns them into blobs of graph and weights, OpenNet opens those, and
 * run() or the Tarn_Net calls set buffers and shapes before a forward pass. Tests that need a
 * state the builder doesn't give write into the graph blob between finish() and the opening.
 * Shapes, layouts and types stay with a net from one pass to the next, so a test opens another net
 * or sets them back where it needs the start again.
 */
#include <future>

#include "engine/cpu_plan.h"
#include "engine/partial_run.h"
#include "engine/runner.h"
#include "open_net.h"
#include "ops/convolution/conv3d.h"
#include "ops/elements/elements.h"
#include "ops/matrix/matrix.h"
#include "ops/movement/movement.h"
#include "ops/normalisation/normalisation.h"
#include "ops/windows/windows.h"
#include "platform/memory.h"
#include "test_net.h"

// Neither the place of the net nor closing and opening it again may change a result. The last line
// builds the same net from a copy of its builder and asks for identical bytes, so finish() may
// leave no byte of the graph to chance.
TEST(Model, RunsAlikeAtAnyAddressAndAfterARelease) {
    const TestNet net;
    OpenNet first(net.model), second(net.model, 4104);
    const std::vector<float> result = run_all(first, net);
    EXPECT_EQ(run_all(second, net), result);
    first.close();
    first.open();
    EXPECT_EQ(run_all(first, net), result);
    EXPECT_EQ(NetBuilder(net.b).finish(Backend::cpu).graph, net.model.graph);       // the same bytes again
}

TEST(Model, TwoNetsRunOnTwoThreads) {
    const TestNet net;
    const auto run = [&] {
        OpenNet opened(net.model);
        return run_all(opened, net);
    };
    std::future<std::vector<float>> other = std::async(std::launch::async, run);
    EXPECT_EQ(run(), other.get());
}

TEST(Model, NamesItsRecordsByIdAndAlignsItsConstants) {
    TestNet net;
    // The blob is looked at before it is opened, so these are the words as finish() writes them.
    TarnNet* const graph = reinterpret_cast<TarnNet*>(net.model.graph.data());
    EXPECT_EQ(graph->version[3], 523u);
    EXPECT_TRUE(at<TarnCpuNetState>(graph, graph->net_state)->record & named_by_id);
    each_layer(graph, [&](uint32_t offset) {
        TarnLayer& layer = *at<TarnLayer>(graph, offset);
        EXPECT_TRUE(layer.type & named_by_id);
        EXPECT_TRUE(*at<Word>(graph, layer.state) & named_by_id);
        // Offsets count from 8 bytes before the weights, so a remainder of 8 puts a constant at a
        // multiple of 128 from their start.
        for (const uint32_t constant : entries(graph, layer.constants))
            EXPECT_EQ(at<TarnTensor>(graph, constant)->data % 128, 8u);
        return 0;
    });
}

// When planned, the sum takes the memory of an operand.
TEST(Model, ASumsOperandMayBecomeASingleSample) {
    NetBuilder b;
    const auto twice = [&](const Tensor x) { return scale(b, x, std::vector<float>{2, 2}); };
    const Tensor first = b.input({1, 2, 2, 3}), second = b.input({1, 2, 2, 3});
    b.output(eltwise(b, {twice(first), twice(second)}, Combine::sum));
    OpenNet opened(b.finish(Backend::cpu));
    const std::vector<float> planes = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    EXPECT_EQ(opened.run({planes, planes}), (std::vector<float>{4, 8, 12, 16, 20, 24, 28, 32, 36, 40, 44, 48}));
    // Either input may be the one whose memory the sum takes, so each is made single in turn, in a
    // net that is opened afresh. If results were written over it, the sample would be lost after
    // the first of them. For the first channel 2 · 10 + 2 · 1 = 22, for the second 2 · 20 + 2 · 7
    // = 54.
    for (const uint32_t single : {0u, 1u}) {
        OpenNet reshaped(b.finish(Backend::cpu));
        const int32_t dims[] = {1, 2, 1, 1, 1};
        EXPECT_EQ(Tarn_Net_SetInputShape(reshaped.net, single, dims), 0);
        std::vector<std::vector<float>> inputs = {planes, planes};
        inputs[single] = {10, 20};
        EXPECT_EQ(reshaped.run(inputs), (std::vector<float>{22, 24, 26, 28, 30, 32, 54, 56, 58, 60, 62, 64})) << single;
    }

    // The same single operand comes twice here: 2 · 10 + 2 · 10 + 1 = 41.
    NetBuilder thrice;
    const Tensor x = scale(thrice, thrice.input({1, 1, 2, 2}), std::vector<float>{2}), y = thrice.input({1, 1, 2, 2});
    thrice.output(eltwise(thrice, {x, x, y}, Combine::sum));
    OpenNet reshaped(thrice.finish(Backend::cpu));
    const int32_t dims[] = {1, 1, 1, 1, 1};
    EXPECT_EQ(Tarn_Net_SetInputShape(reshaped.net, 0, dims), 0);
    EXPECT_EQ(reshaped.run({{10}, {1, 2, 3, 4}}), (std::vector<float>{41, 42, 43, 44}));
}

TEST(Model, MayHaveThousandsOfLayers) {
    NetBuilder b;
    auto x = b.input({1, 1, 1, 4});
    // 1500 doublings and 1500 halvings cancel without rounding, so the input comes back exactly.
    for (int i = 0; i < 3000; ++i) x = scale(b, x, std::vector<float>{i % 2 ? 0.5f : 2.0f});
    b.output(x);
    OpenNet opened(b.finish(Backend::cpu));
    EXPECT_EQ(opened.run({{1, 2, 3, 4}}), (std::vector<float>{1, 2, 3, 4}));
}

TEST(Model, StepsAndPartsEqualTheWholeRun) {
    const TestNet net;
    OpenNet opened(net.model);
    const std::vector<float> whole = run_all(opened, net);

    // Static, so that the hook's lambda can count without a capture; set to zero apart, since a
    // static keeps its value if the test is repeated.
    static int layers;
    layers = 0;
    // Setting stop interrupts the pass at each step. The loop below goes on with the same cursor
    // until another status comes back, and the hook has then been called once for each input,
    // layer and output.
    const ForwardHook hook = {[](ForwardCursor* cursor) { cursor->stop = 1, ++layers; }};
    const std::vector<float> stepped = run_all(opened, net, [&] {
        ForwardCursor cursor = {};
        int status;
        while ((status = tarn_net_forward_steps(opened.net, nullptr, &cursor, &hook)) == tarn_interrupted) {}
        return status;
    });
    EXPECT_EQ(stepped, whole);
    EXPECT_EQ(layers, int(opened.net->inputs.size + opened.net->layers.size + opened.net->outputs.size));
    ForwardCursor over = {0, 0, 2, 0};
    EXPECT_EQ(tarn_net_forward_steps(opened.net, nullptr, &over, nullptr), 0);

    // The last output hangs on the second input alone, by way of one layer.
    const uint32_t input = 1, output = 2, wrong = 3, other = 0;
    ASSERT_EQ(tarn_partial_plan(opened.net, &input, 1, &output, 1), 0);
    EXPECT_EQ(opened.net->partial_layers.size, 1u);
    // Outputs outside the plan aren't written and keep the −1 they start with. The last output is
    // the 2 · 10 · 12 = 240 values at the end of the joined results.
    const std::vector<float> part = run_all(opened, net, [&] { return tarn_net_forward(opened.net, nullptr); });
    const auto last = part.end() - 2 * 10 * 12;
    EXPECT_TRUE(std::equal(last, part.end(), whole.end() - 2 * 10 * 12));
    EXPECT_TRUE(std::all_of(part.begin(), last, [](float v) { return v == -1; }));

    // Shapes that changed under one plan reach the layers of the next.
    NetBuilder b;
    // The first plan reaches the scale alone, and the input shrinks to 4 x 4 while it is in force.
    // The second plan then has to run the convolution with the new extents: a 3 x 3 kernel of ones
    // leaves 2 x 2 nines, and the other 60 of the 64 values stay −1. Both outputs write to one
    // buffer, which is refilled before that run.
    const auto x = b.input({1, 1, 8, 8});
    b.output(scale(b, x, std::vector<float>{2}));
    b.output(conv(b, x, {.kernel = 3}, std::vector<float>(9, 1)));
    OpenNet two(b.finish(Backend::cpu));
    std::vector<float> ones(64, 1), result(64, -1);
    const uint32_t first = 0, second = 1;
    const int32_t smaller[] = {1, 1, 4, 4};
    for (uint32_t i = 0; i < 2; ++i) Tarn_Net_SetOutputData(two.net, i, result.data());
    Tarn_Net_SetInputData(two.net, 0, ones.data());
    EXPECT_EQ(Tarn_Net_Forward(two.net, nullptr), 0);
    ASSERT_EQ(tarn_partial_plan(two.net, &first, 1, &first, 1), 0);
    Tarn_Net_SetInputShape(two.net, 0, smaller);
    EXPECT_EQ(tarn_net_forward(two.net, nullptr), 0);
    std::fill(result.begin(), result.end(), -1);
    ASSERT_EQ(tarn_partial_plan(two.net, &first, 1, &second, 1), 0);
    EXPECT_EQ(tarn_net_forward(two.net, nullptr), 0);
    EXPECT_EQ(std::count(result.begin(), result.end(), 9), 4);
    EXPECT_EQ(std::count(result.begin(), result.end(), -1), 60);

    // A plan that fails leaves whole runs.
    EXPECT_EQ(tarn_partial_plan(opened.net, &input, 1, &wrong, 1), tarn_bad_argument);
    EXPECT_EQ(run_all(opened, net, [&] { return tarn_net_forward(opened.net, nullptr); }), whole);
    // Output 0 exists, unlike output 3 above, but can't be had from input 1 alone, so the status
    // differs.
    EXPECT_EQ(tarn_partial_plan(opened.net, &input, 1, &other, 1), tarn_no_plan);
    EXPECT_FALSE(has_flag(opened.net, runs_partially));
}

TEST(Model, APartialPlanTakesAProducerThatIsUsedOften) {
    NetBuilder b;
    Tensor x = scale(b, b.input({1, 1, 16, 16}), std::vector<float>{2});
    // Each product reads its operand twice. A plan that walked back along each use would meet the
    // scale four times, yet it has to list three layers.
    for (int i = 0; i < 2; ++i) x = eltwise(b, {x, x}, Combine::product);
    b.output(x);
    OpenNet opened(b.finish(Backend::cpu));
    const uint32_t first = 0;
    EXPECT_EQ(tarn_partial_plan(opened.net, &first, 1, &first, 1), 0);
    EXPECT_EQ(opened.net->partial_layers.size, 3u);
}

TEST(Model, LiveTensorsNeverShareMemory) {
    const TestNet net;
    OpenNet opened(net.model);
    TarnNet* const n = opened.net;
    std::vector<uint32_t> order;
    each_layer(n, [&](uint32_t layer) { return order.push_back(layer), 0; });
    uint64_t sum = 0;
    // A layer's place in the running order. For an offset that isn't a layer's it is the number of
    // layers, so a tensor with such a producer is passed over at each step.
    const auto position = [&](uint32_t layer) { return std::find(order.begin(), order.end(), layer) - order.begin(); };
    for (ptrdiff_t now = 0; now < ptrdiff_t(order.size()); ++now) {
        std::vector<std::pair<uint64_t, uint64_t>> taken;
        for (const uint32_t offset : entries(n, n->tensors)) {
            const TarnTensor& tensor = *at<TarnTensor>(n, offset);
            // A tensor holds its memory from the layer that makes it to the last one that reads
            // it; unread, it still counts at its producer's step.
            ptrdiff_t last = position(tensor.producer);
            for (const uint32_t layer : order)
                for (const uint32_t read : entries(n, at<TarnLayer>(n, layer)->inputs))
                    if (read == offset) last = std::max(last, position(layer));
            if (position(tensor.producer) > now || last < now) continue;
            taken.push_back(
                {reinterpret_cast<uint64_t>(tensor.host),
                 reinterpret_cast<uint64_t>(tensor.host) + tensor.planned_size});
        }
        const uint32_t state = at<TarnLayer>(n, order[size_t(now)])->state;
        if (const TarnKernelRecord* kernel = tarn_kernel_record(n, state);
            kernel->scratch && kernel->record.id == 0x6d) {   // convolution
            // Word 1 of the state is the scratch's offset in the workspace and word 9 its size.
            // The record's id is checked first, since word 9 is read as this kernel keeps it.
            const uint64_t start = n->workspace + at<Word>(n, state)[1];
            taken.push_back({start, start + at<Word>(n, state)[9]});
        }
        std::sort(taken.begin(), taken.end());
        // Sorted by start, the blocks are apart if each ends at or before the start of its
        // neighbour. The workspace's end counts from offset 8, where the first block may start.
        for (size_t i = 1; i < taken.size(); ++i) EXPECT_LE(taken[i - 1].second, taken[i].first);
        EXPECT_LE(taken.back().second, n->workspace + 8 + n->workspace_size);
    }
    for (const uint32_t offset : entries(n, n->tensors)) sum += at<TarnTensor>(n, offset)->planned_size;
    EXPECT_LT(n->workspace_size, sum);                        // the plan saves something
}

TEST(Model, ShapesMayShrinkButNotOutgrowThePlan) {
    const TestNet net;
    OpenNet opened(net.model);
    const std::vector<float> whole = run_all(opened, net);
    std::vector<float> large(3 * 400 * 400, 1), result(100000);
    // The first of the wrong shapes has one row more than planned, huge has a product of 2^120
    // that no 64-bit count can hold, and deeper is smaller in all, 960 elements against 1440, but
    // has a fourth channel.
    const int32_t planned[] = {1, 3, 20, 24}, larger[] = {1, 3, 21, 24}, huge[] = {1 << 30, 1 << 30, 1 << 30, 1 << 30},
                  deeper[] = {1, 4, 20, 12};
    for (uint32_t i = 0; i < 3; ++i) Tarn_Net_SetOutputData(opened.net, i, result.data());
    Tarn_Net_SetInputData(opened.net, 0, large.data());
    for (const int32_t* dims : {larger, huge, deeper}) {
        Tarn_Net_SetInputShape(opened.net, 0, dims);
        EXPECT_EQ(Tarn_Net_GetOutputDims(opened.net, 0, nullptr, 0), 0u);
        const int status = Tarn_Net_Forward(opened.net, nullptr);
        EXPECT_NE(status, 0);
        EXPECT_EQ(Tarn_Net_Forward(opened.net, nullptr), status);      // it fails until somebody changes the shape
        EXPECT_TRUE(opened.guards_intact());
    }
    Tarn_Net_SetInputShape(opened.net, 0, planned);
    EXPECT_EQ(run_all(opened, net), whole);

    NetBuilder simple;                        // every layer would take the new shape, but there's no room
    simple.output(scale(simple, simple.input({1, 2, 16, 16}), std::vector<float>{1, 2}));
    OpenNet full(simple.finish(Backend::cpu));
    full.run({whole_numbers(1000, 2)});
    const int32_t taller[] = {1, 2, 17, 16}, dims[] = {1, 2, 5, 7};
    Tarn_Net_SetInputShape(full.net, 0, taller);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(Tarn_Net_Forward(full.net, nullptr), tarn_no_room);
    EXPECT_TRUE(full.guards_intact());

    NetBuilder b;
    b.output(conv(b, b.input({1, 2, 16, 16}), {.kernel = 3, .pad = 1}, whole_numbers(36, 1)));
    // Planned for 16 x 16 and run at 5 x 7, the net has to equal one that was built for 5 x 7, so
    // nothing may go by the planned extents.
    OpenNet small(b.finish(Backend::cpu));
    Tarn_Net_SetInputShape(small.net, 0, dims);
    NetBuilder c;
    c.output(conv(c, c.input({1, 2, 5, 7}), {.kernel = 3, .pad = 1}, whole_numbers(36, 1)));
    OpenNet exact(c.finish(Backend::cpu));
    EXPECT_EQ(small.run({whole_numbers(70, 2)}), exact.run({whole_numbers(70, 2)}));
}

TEST(Model, WeightsServeTheirOwnNumberOfInputs) {
    constexpr int inputs = 64;
    const std::vector<float> w = whole_numbers(4 * inputs * 36, 1);
    // Each layer takes the front of one list, which is as long as the greediest of them needs: 4 ·
    // 64 · 36 for the inner product over 6 x 6.
    const auto of = [&](int outputs, int taps) { return Floats(w).first(size_t(outputs * inputs * taps)); };
    const std::function<Tensor(NetBuilder&, Tensor)> layers[] = {
        [&](auto& b, auto x) { return conv(b, x, {.kernel = 3, .direct = true}, of(4, 9)); },
        [&](auto& b, auto x) { return conv(b, x, {}, of(4, 1)); },
        [&](auto& b, auto x) { return conv(b, x, {.kernel = 3}, of(3, 9)); },
        [&](auto& b, auto x) { return conv(b, x, {.kernel = 3, .layout = TarnLayout::winograd_3x3}, of(4, 9)); },
        [&](auto& b, auto x) { return deconv(b, x, {.kernel = 3}, of(4, 9)); },
        [&](auto& b, auto x) { return inner_product(b, x, {}, of(4, 36)); },
        [&](auto& b, auto x) { return conv3d(b, x, {.kernel = 3}, of(3, 27)); },
    };
    for (const auto& describe : layers) {
        const bool deep = &describe == std::end(layers) - 1;
        NetBuilder b;
        b.output(describe(b, b.input({1, inputs, 6, 6, deep ? 3 : 1})));
        OpenNet opened(b.finish(Backend::cpu));
        std::vector<float> input(inputs * 6 * 6 * 3), result(4 * 8 * 8);
        // Packed for 33, 48 or 63, some of these would take as much room.
        for (const int channels : {1, 33, 48, 63, inputs}) {
            const int32_t dims[] = {1, channels, 6, 6, deep ? 3 : 1};
            Tarn_Net_SetInputShape(opened.net, 0, dims);
            for (const bool again : {false, true}) {          // the shape stays while the net is closed
                if (again) opened.close(), opened.open();
                Tarn_Net_SetInputData(opened.net, 0, input.data());
                Tarn_Net_SetOutputData(opened.net, 0, result.data());
                // Fewer channels than the weights were made for are refused before and after the
                // reopening, and the full 64 still have to run in the same net at the end.
                EXPECT_EQ(Tarn_Net_Forward(opened.net, nullptr), channels == inputs ? tarn_ok : tarn_bad_argument)
                    << &describe - layers << ", " << channels << (again ? ", opened again" : "");
            }
        }
    }
}

TEST(Model, PackedWeightsMayNameTheirRoundedDimensionsOrACount) {
    const std::vector<float> w = whole_numbers(5 * 3 * 9, 1), image = whole_numbers(3 * 6 * 6, 2);
    for (const int kernel : {1, 3}) {
        const ConvOptions o = {.kernel = kernel,
                               .layout = kernel == 1 ? TarnLayout::packed_1x1 : TarnLayout::winograd_3x3};
        NetBuilder b;
        b.output(conv(b, b.input({1, 3, 6, 6}), o, Floats(w).first(size_t(5 * 3 * kernel * kernel))));
        Blobs model = b.finish(Backend::cpu);
        const std::vector<float> result = OpenNet(model).run({image});
        TarnNet* const graph = reinterpret_cast<TarnNet*>(model.graph.data());
        TarnTensor& weights = *constant(graph, entries(graph, graph->layers)[0], 0);
        // Three inputs round up to 4 and five outputs to 8. The extents are written over in the
        // finished model while the stored weights stay, so each accepted name has to give the
        // first result.
        for (const Shape& named : {Shape{5, 4, kernel, kernel}, Shape{8, 4, kernel, kernel}, Shape{1, 1, 1, 512}}) {
            write_shape(named, weights.dims);
            EXPECT_EQ(OpenNet(model).run({image}), result) << kernel << ", " << named.n << " x " << named.c;
        }
        // Neither 6 nor 8 is what three inputs round up to, so the pass is refused though the
        // stored weights haven't changed.
        for (const Shape& other : {Shape{5, 6, kernel, kernel}, Shape{8, 8, kernel, kernel}}) {
            write_shape(other, weights.dims);
            OpenNet opened(model);
            opened.run({image});
            EXPECT_EQ(opened.status, tarn_bad_argument) << kernel << ", " << other.n << " x " << other.c;
        }
    }
}

// A smaller input can have the same count, rounded up, and other factors.
TEST(Model, ARoundedCountOfFactorsIsThatOfTheStoredInput) {
    NetBuilder b;
    b.output(scale(b, b.input({1, 2, 1, 2}), std::vector<float>{1, 2, 3, 4}));
    Blobs model = b.finish(Backend::cpu);
    TarnNet* const graph = reinterpret_cast<TarnNet*>(model.graph.data());
    write_shape({1, 4}, constant(graph, entries(graph, graph->layers)[0], 0)->dims);
    OpenNet opened(model);
    EXPECT_EQ(opened.run({{1, 1, 1, 1}}), (std::vector<float>{1, 2, 3, 4}));
    // A count of 2 rounds up to 4 and would match the four stored factors, but those belong to an
    // input of four elements, so the shape is refused.
    const int32_t smaller[] = {1, 2, 1, 1, 1};
    Tarn_Net_SetInputShape(opened.net, 0, smaller);
    opened.run({{1, 1}});
    EXPECT_EQ(opened.status, tarn_bad_argument);
}

TEST(Model, DamagedHeadersAreRefused) { expect_damaged_headers_refused(TestNet()); }

TEST(Model, DamagedRecordsLeadNowhere) {
    const TestNet net;
    expect_statuses(net, damages_of_any_model());
    const std::vector<Damage> of_the_plan = {
        {"a tensor larger than the plan", tarn_mismatch,
         [](TarnNet& n) { only_tensor(n, inner_layer(n, 0).outputs).planned_size = n.workspace_size + 1; }},
        {"no plan", tarn_no_data, [](TarnNet& n) { n.net_state = 0; }},
        {"a plan larger than the workspace", tarn_no_room,
         [](TarnNet& n) { at<TarnCpuNetState>(&n, n.net_state)->size += 16; }},
        {"a plan at an odd place", tarn_mismatch,
         [](TarnNet& n) {
             // The workspace grows as well, so the moved plan isn't short of room and its place
             // alone is wrong.
             n.workspace_size += 8;
             at<TarnExtent>(&n, n.workspace_heap.storage)->offset += 1;
         }},
        {"scratch outside the plan", tarn_mismatch,
         [](TarnNet& n) { at<Word>(&n, inner_layer(n, 0).state)[1] = n.workspace_size; }},
        {"scratch where the layer's input is", tarn_mismatch,
         [](TarnNet& n) {
             // Slots count from 1, hence the −1. The scratch gets the very offset of the layer's
             // input, which lies inside the plan, so a test of bounds alone would let it pass.
             const auto blocks = entries(&n, at<TarnCpuNetState>(&n, n.net_state)->offsets);
             at<Word>(&n, inner_layer(n, 0).state)[1] = blocks[only_tensor(n, inner_layer(n, 0).inputs).slot - 1];
         }},
        {"a result of another type", tarn_unsupported,
         [](TarnNet& n) { only_tensor(n, inner_layer(n, 0).outputs).type = TarnDataType::u8; }},
    };
    expect_statuses(net, of_the_plan);
}

// The results are wrong, but the sanitizers find nothing.
TEST(Model, ALayerMayBePlannedAcrossItsOwnInput) {
    const std::function<Tensor(NetBuilder&, Tensor)> layers[] = {
        [](auto& b, auto x) { return b.fix(softmax(b, x), {.range = Range{0, 1}}); },       // reads each byte twice
        [](auto& b, auto x) { return permute(b, x, {dim_n, dim_c, dim_h, dim_w}); },       // one long copy
    };
    for (const auto& describe : layers) {
        NetBuilder b(DataType::u8);
        const Format range = {.range = Range{0, 1}};
        b.output(describe(b, b.fix(relu(b, b.input({1, 3, 1, 16}, range)), range)));
        Blobs model = b.finish(Backend::cpu);
        TarnNet& n = *reinterpret_cast<TarnNet*>(model.graph.data());
        const auto blocks = entries(&n, at<TarnCpuNetState>(&n, n.net_state)->offsets);
        // The 48 bytes of input start at 8 and the output 4 bytes later, so a forward copy writes
        // over bytes it has yet to read. The pass still has to return tarn_ok; the results aren't
        // compared.
        blocks[only_tensor(n, inner_layer(n, 1).inputs).slot - 1] = 8;
        blocks[only_tensor(n, inner_layer(n, 1).outputs).slot - 1] = 8 + 4;
        OpenNet opened(model);
        std::vector<uint8_t> dark(3 * 16, 1), result(3 * 16);
        Tarn_Net_SetInputData(opened.net, 0, dark.data());
        Tarn_Net_SetOutputData(opened.net, 0, result.data());
        EXPECT_EQ(Tarn_Net_Forward(opened.net, nullptr), tarn_ok) << &describe - layers;
    }
}

TEST(Model, AFailedCreationHoldsNothing) {
    const TestNet net;
    std::vector<std::byte> block = net.model.graph;
    TarnNet* made = nullptr;
    const auto create = [&] {
        return Tarn_Net_CreateEx(&made, block.data(), uint32_t(block.size()), net.model.weights.data(),
                                 uint32_t(net.model.weights.size()), nullptr);
    };
    // The count of blocks before the first attempt: failures have to return to it, a live net
    // holds one more, and its release gives that back.
    const int held = host::blocks_held();
    host::fail_allocation(1);
    EXPECT_EQ(create(), tarn_no_room);
    EXPECT_EQ(made, nullptr);
    TarnNet* const graph = reinterpret_cast<TarnNet*>(block.data());
    const uint32_t state = at<TarnLayer>(graph, entries(graph, graph->layers)[1])->state;
    const Word kernel = *at<Word>(graph, state);
    *at<Word>(graph, state) = named_by_id | 0x34e;              // halfway through: this one isn't built
    EXPECT_EQ(create(), tarn_bad_argument);
    EXPECT_EQ(made, nullptr);
    EXPECT_EQ(host::blocks_held(), held);
    EXPECT_EQ(Tarn_Net_Release(made), tarn_bad_argument);

    *at<Word>(graph, state) = kernel;
    ASSERT_EQ(create(), 0);
    EXPECT_EQ(host::blocks_held(), held + 1);
    EXPECT_EQ(Tarn_Net_Forward(made, nullptr), tarn_no_data);   // nobody has set a buffer
    EXPECT_EQ(Tarn_Net_Release(made), 0);
    EXPECT_EQ(host::blocks_held(), held);

    std::vector<std::byte> workspace(16);
    EXPECT_EQ(Tarn_Net_Create(&made, block.data(), uint32_t(block.size()), net.model.weights.data(),
                              uint32_t(net.model.weights.size()), nullptr, 0, nullptr),
              tarn_bad_argument);
}

TEST(Model, ItsEdgesTakeAndTellShapes) {
    NetBuilder b;
    b.output(scale(b, b.input({1, 3, 8, 4}), std::vector<float>{1, 2, 3}));
    OpenNet opened(b.finish(Backend::cpu));
    opened.run({std::vector<float>(96)});
    TarnNet* const n = opened.net;
    // Six entries start at −1 and the returned count goes behind them, so one comparison shows
    // what was written, what was left alone and what was told.
    const auto dims = [&](uint32_t capacity) {
        std::vector<int32_t> all(6, -1);
        const uint32_t count = Tarn_Net_GetInputDims(n, 0, all.data(), capacity);
        all.push_back(int32_t(count));
        return all;
    };
    EXPECT_EQ(dims(2), (std::vector<int32_t>{1, 3, -1, -1, -1, -1, 2}));
    EXPECT_EQ(dims(6), (std::vector<int32_t>{1, 3, 8, 4, 0, -1, 4}));           // a zero ends them where there's room
    EXPECT_EQ(Tarn_Net_GetInputDims(n, 1, nullptr, 0), 0u);

    // The fifth extent is ignored in a layout of four, and a zero ends the list so that the
    // extents from there on stay: until_zero leaves 8 x 4, and lower changes 8 to 6 but keeps the
    // width of 4.
    const int32_t same[] = {1, 3, 8, 4, 5}, until_zero[] = {1, 3, 0, 2}, lower[] = {1, 3, 6, 0};
    for (const int32_t* shape : {same, until_zero}) Tarn_Net_SetInputShape(n, 0, shape);
    EXPECT_EQ(n->flags, uint32_t{has_extension});                               // nothing has changed
    Tarn_Net_SetInputShape(n, 0, lower);
    int32_t out[4];
    EXPECT_EQ(Tarn_Net_GetOutputDims(n, 0, out, 4), 4u);
    EXPECT_EQ(out[2], 6);
    Tarn_Net_SetInputLayout(n, 0, uint32_t(TarnLayout::ncdhw));
    Tarn_Net_SetInputShape(n, 0, same);
    EXPECT_EQ(Tarn_Net_GetInputDims(n, 0, nullptr, 0), 5u);                     // this layout has a fifth
}

TEST(Model, TakesAndGivesTheCallersLayout) {
    NetBuilder b;
    b.output(scale(b, b.input({2, 3, 3, 5}), std::vector<float>{1, 2, 4}, std::vector<float>{0, 0.5f, -100}));
    OpenNet opened(b.finish(Backend::cpu));
    // Bytes, channels last, rows of 5 · 4 elements.
    std::vector<uint8_t> pixels(2 * 3 * 20);
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = uint8_t(i * 2);
    // The first entry rounds up the innermost extent: the 3 channels of a pixel take 4 bytes,
    // whose last is skipped, and the 5 columns of a plane's row take 8.
    const int32_t four[] = {4, 1, 1, 1}, rows_of_8[] = {8, 1, 1, 1};
    TarnNet* const n = opened.net;
    Tarn_Net_SetInputData(n, 0, pixels.data());
    Tarn_Net_SetInputDataType(n, 0, uint32_t(DataType::u8));
    Tarn_Net_SetInputLayout(n, 0, uint32_t(TarnLayout::nhwc));
    Tarn_Net_SetInputParams(n, 0, four);
    std::vector<uint8_t> planes(2 * 3 * 3 * 8, 77);
    Tarn_Net_SetOutputData(n, 0, planes.data());
    Tarn_Net_SetOutputDataType(n, 0, uint32_t(DataType::u8));
    Tarn_Net_SetOutputParams(n, 0, rows_of_8);
    ASSERT_EQ(Tarn_Net_Forward(n, nullptr), 0);
    const auto pixel = [&](int i, int c, int y, int x) { return int(pixels[size_t(((i * 3 + y) * 5 + x) * 4 + c)]); };
    for (int i = 0; i < 2; ++i)
        for (int y = 0; y < 3; ++y)
            for (int x = 0; x < 5; ++x) {
                // Factors 1, 2 and 4 with biases 0, 0.5 and −100: a byte of 200 gives 200, 400 and
                // 700, of which the last two are held at 255, and a byte of 10 gives −60 in the
                // third channel, held at 0.
                const int expected[] = {pixel(i, 0, y, x), 2 * pixel(i, 1, y, x),
                                        4 * pixel(i, 2, y, x) - 100};   // 0.5 is cut off
                for (int c = 0; c < 3; ++c)
                    EXPECT_EQ(planes[size_t(((i * 3 + c) * 3 + y) * 8 + x)], std::clamp(expected[c], 0, 255));
            }
    EXPECT_EQ(planes[5], 77);                                   // what lies between two rows stays
    Tarn_Net_SetInputDataType(n, 0, uint32_t(DataType::i32));
    EXPECT_EQ(Tarn_Net_Forward(n, nullptr), tarn_unsupported);

    // A buffer that is laid out like the tensor is used in place, and forgotten afterwards.
    NetBuilder c;
    c.output(scale(c, c.input({1, 1, 2, 4}), std::vector<float>{3}));
    OpenNet in_place(c.finish(Backend::cpu));
    auto gone = std::make_unique<std::vector<float>>(whole_numbers(8, 1));
    in_place.run({*gone});
    gone.reset();
    const std::vector<uint8_t> bytes = {1, 2, 3, 4, 5, 6, 7, 8};
    std::vector<float> tripled(8);
    // Bytes can't stand in for a float tensor, so they have to be converted into memory of the
    // net's own. A net that still pointed at the freed buffer would write there.
    Tarn_Net_SetInputData(in_place.net, 0, const_cast<uint8_t*>(bytes.data()));
    Tarn_Net_SetInputDataType(in_place.net, 0, uint32_t(DataType::u8));
    Tarn_Net_SetOutputData(in_place.net, 0, tripled.data());
    ASSERT_EQ(Tarn_Net_Forward(in_place.net, nullptr), 0);
    EXPECT_EQ(tripled, (std::vector<float>{3, 6, 9, 12, 15, 18, 21, 24}));
}

TEST(Model, TakesAndGivesVolumes) {
    NetBuilder b;
    // No layer at all: the input tensor is the output too, so the pass consists of the two edges
    // and their conversions.
    b.output(b.input({1, 2, 6, 4}));
    Blobs model = b.finish(Backend::cpu);
    TarnNet* const graph = reinterpret_cast<TarnNet*>(model.graph.data());
    TarnTensor& tensor = *at<TarnTensor>(graph, entries(graph, graph->tensors)[0]);
    tensor.layout = TarnLayout::ncdhw;
    tensor.align[1] = 1, tensor.align[4] = 4;                   // as the choice of a kernel leaves it
    OpenNet opened(model);
    TarnNet* const n = opened.net;
    const int32_t dims[] = {1, 2, 2, 3, 2};                     // N, C, H, W, D
    std::vector<float> channels_last(24), planes(24), result(24);
    // The value at index i of channel c lies at 12c + i in planes and at 2i + c with channels
    // last: 13 is at 13 and at 3.
    for (int c = 0; c < 2; ++c)
        for (int i = 0; i < 12; ++i) channels_last[size_t(i * 2 + c)] = planes[size_t(c * 12 + i)] = float(c * 12 + i);
    Tarn_Net_SetOutputData(n, 0, result.data());
    Tarn_Net_SetOutputLayout(n, 0, uint32_t(TarnLayout::ncdhw));
    for (const TarnLayout layout : {TarnLayout::ndhwc, TarnLayout::ncdhw}) {
        Tarn_Net_SetInputLayout(n, 0, uint32_t(layout));
        Tarn_Net_SetInputShape(n, 0, dims);
        Tarn_Net_SetInputData(n, 0, (layout == TarnLayout::ndhwc ? channels_last : planes).data());
        std::fill(result.begin(), result.end(), -1);
        EXPECT_EQ(Tarn_Net_Forward(n, nullptr), 0);
        EXPECT_EQ(result, planes);
    }
    Tarn_Net_SetOutputLayout(n, 0, uint32_t(TarnLayout::ndhwc));
    EXPECT_EQ(Tarn_Net_Forward(n, nullptr), tarn_unsupported);
}

TEST(Model, ScalarsChangeALayerWhileTheNetLives) {
    NetBuilder b;
    const auto x = b.input({1, 4, 1, 4});
    b.output(shuffle_channel(b, x, 1));
    OpenNet opened(b.finish(Backend::cpu));
    TarnNet* const n = opened.net;
    // The scalar is written straight into the layer's record, at the field 32 bytes in that holds
    // the number of groups.
    const uint32_t groups = entries(n, n->layers)[0] + 32, two = 2, seven = 7;
    EXPECT_EQ(tarn_net_add_scalar_id(n, 5), 0);
    EXPECT_EQ(tarn_net_add_scalar_id(n, 5), tarn_bad_argument);
    // No id is passed: the place goes to the scalar that was added last, 5.
    tarn_net_add_scalar_value(n, groups);
    const std::vector<float> rows = {0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3},
                             mixed = {0, 0, 0, 0, 2, 2, 2, 2, 1, 1, 1, 1, 3, 3, 3, 3};
    EXPECT_EQ(opened.run({rows}), rows);
    Tarn_Net_SetScalar(n, 4, &seven, uint32_t(DataType::i32));      // nobody has this one
    EXPECT_FALSE(has_flag(n, must_reshape));
    // Two groups, channels 0 1 and 2 3, are dealt out in turn, which gives 0 2 1 3.
    Tarn_Net_SetScalar(n, 5, &two, uint32_t(DataType::i32));
    EXPECT_TRUE(has_flag(n, must_reshape));
    EXPECT_EQ(opened.run({rows}), mixed);
    // The value is the one it already has, so there's nothing to reshape; the run before has
    // cleared the flag.
    Tarn_Net_SetScalar(n, 5, &two, uint32_t(DataType::i32));
    EXPECT_FALSE(has_flag(n, must_reshape));
}
