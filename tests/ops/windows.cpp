// Pooling and resizing on the CPU: numbers worked out by hand, stored tables, and what they refuse.
#include "ops/windows/windows.h"

#include "lone_run.h"
#include "open_net.h"
#include "ops/operators.h"

namespace {
using enum TarnDataType;
// The start value of a maximum in f32: a volume's window that covers only pads returns it
// unchanged. The plane of f16 returns -65504 in the same case.
constexpr double lowest = std::numeric_limits<float>::lowest();
}

// Each row holds a name, an operator, its inputs, its parameters and the expected output. In the
// parameters a number with a colon is a byte offset into the layer, and the 32-bit words after it
// are stored from there on. A list of values shorter than its shape is repeated until the shape is
// full.
TEST(Windows, HoldToTheBit) {
    // Both rows of the plane read 1 to 7. A width of 7 under windows of 2 leaves one column over:
    // rounding down drops it and gives 2, 4, 6, while rounding up adds a cut window that gives 7.
    const LoneTensor ramp = {"1x1x2x7", u8, {1, 2, 3, 4, 5, 6, 7}};
    // Means round halves up: the second window of the first row sums to 6, and 6 / 4 = 1.5 gives
    // 2. Where pads count, they have the value at byte 40: for 3 x 3 over four samples of 90 and
    // five pads of 9, 405 / 9 = 45. Bilinear place 1 of 3 lies at 2/3 of the input, so 255 gives
    // 170. In the unpooling, 2.9 and -0.5 are cut to 2 and 0, and 9 then replaces the 7 already at
    // place 2.
    expect_results({
        {"2 x 2 means", op_pooling, {{"1x1x2x4", u8, {1, 2, 1, 2, 2, 2, 2, 1}}}, "48: 2 2 2 2 84: 1", {"", u8, {2, 2}}},
        {"rounding down", op_pooling, {ramp}, "32: 2 48: 2 2 2 2", {"", u8, {2, 4, 6}}},
        {"rounding up", op_pooling, {ramp}, "48: 2 2 2 2", {"", u8, {2, 4, 6, 7}}},
        {"a pad that doesn't count", op_pooling, {{"1x1x2x5", u8, {128}}}, "40: 128 48: 2 2 2 2 84: 1",
         {"", u8, {128, 128, 128}}},
        {"pads that count", op_pooling, {{"1x1x2x2", u8, {200}}}, "32: 2 40: 0x3f800064 48: 2 2 2 2 1 1 1 1 84: 1",
         {"", u8, {125, 125, 125, 125}}},
        {"3 x 3 counts all nine", op_pooling, {{"1x1x2x2", u8, {90}}}, "32: 1 40: 9 48: 3 3 1 1 1 1 1 1 84: 1",
         {"", u8, {45, 45, 45, 45}}},
        {"a pad that cuts the count", op_pooling, {{"1x1x2x2", u8, {200}}}, "48: 2 2 2 2 76: -1 84: 1",
         {"", u8, {255}}},
        {"a half in 4 x 4", op_pooling, {{"1x1x4x4", u8, {7, 8}}}, "48: 4 4 4 4 84: 1", {"", u8, {8}}},
        {"a half in a plane", op_pooling, {{"1x1x4x4", u8, {0, 1}}}, "48: 4 4 84: 1", {"", u8, {1}}},
        {"a clipped window", op_pooling, {{"1x1x1x3", u8, {1, 2, 9}}}, "40: 4 48: 1 2 1 1 0 1 84: 1",
         {"", u8, {3, 2, 6}}},
        {"13 x 13 with a pad", op_pooling, {{"1x1x13x13", u8, {5}}}, "48: 13 13 1 1 1", {"", u8, {5, 5}}},
        {"a window of nothing but pads", op_pooling, {{"1x1x1x2", f16, {3}}}, "32: 1 64: 0 1",
         {"", f16, {-65504, 3, 3}}},
        {"the first of equals", op_pooling, {{"1x1x2x3", f32, {-1, -0.0, 0, 0, 0, 0}}}, "48: 2 3", {"", f32, {-0.0}}},
        {"NaN is passed over", op_pooling, {{"1x1x1x7", f32, {NAN, 2, NAN, 1, 0, -1, NAN}}}, "48: 1 3 1 1",
         {"", f32, {2, 2, 1, 1, 0}}},
        {"a mean of a volume", op_pooling3d, {{"1x1x1x1x2@18", u8, {1, 2}}}, "48: 2 1 1 1 1 1 100: 1",
         {"@18", u8, {2}}},
        {"a volume's pad that counts", op_pooling3d, {{"1x1x1x2x1@18", u8, {30}}},
         "40: 90 48: 1 1 3 1 1 1 80: 1 100: 1", {"@18", u8, {50}}},
        {"one that doesn't", op_pooling3d, {{"1x1x1x2x1@18", u8, {30}}}, "32: 1 40: 90 48: 1 1 3 1 1 1 80: 1 100: 1",
         {"@18", u8, {30}}},
        {"a volume's window of pads", op_pooling3d, {{"1x1x1x1x1@18", f32, {3}}}, "32: 1 48: 1 1 1 1 1 1 1",
         {"@18", f32, {lowest, 3}}},
        {"NaN in a volume's window", op_pooling3d, {{"1x1x1x4x1@18", f32, {1, NAN, 2, 3}}}, "48: 1 1 2 1 1 1",
         {"@18", f32, {NAN, NAN, 3}}},
        {"weights in 1024ths", op_resize_bilinear, {{"1x1x1x2", u8, {0, 255}}}, "40: 1 3", {"", u8, {0, 170, 255}}},
        {"both ways", op_resize_bilinear, {{"1x1x2x2", u8, {0, 1, 2, 200}}}, "32: 1 0 3 3",
         {"", u8, {0, 1, 1, 1, 51, 101, 2, 101, 200}}},
        {"halves round up", op_resize_nearest, {{"2x1x1x3", u8, {1, 2, 3, 4, 5, 6}}}, "32: 1 0 1 5",
         {"", u8, {1, 2, 2, 3, 3, 4, 5, 5, 6, 6}}},
        {"places are cut, and the later value stays", op_unpooling,
         {{"1x1x1x3", f32, {7, 8, 9}}, {"1x1x1x3", f32, {2.9, -0.5, 2}}}, "48: 2 2", {"", f32, {8, 0, 9, 0}}},
    });
}

TEST(Windows, RefuseWhatDoesNotFit) {
    const LoneTensor to_floats = {"", f32}, one = {"1x1x1x1", f32};
    // The output is one row of three, so only places 0 to 2 exist. Exactly -1 is refused, though
    // the -0.5 in the test above is cut to 0.
    const auto unpooled_at = [&](const char* what, double place) {
        return LoneRun{what, op_unpooling, {one, {"1x1x1x1", f32, {place}}}, "48: 1 3", to_floats};
    };
    // Unpooling of f16 belongs here, with the shapes and parameters that don't fit, and not with
    // the types refused as unsupported below.
    expect_refusals(tarn_bad_argument, {
        {"a third kind", op_pooling, {one}, "84: 2", to_floats},
        {"pads that also cut", op_pooling, {{"1x1x5x5", f32}}, "32: 2 48: 2 2 2 2 1", to_floats},
        {"pads around a plane of bytes", op_pooling, {{"1x1x7x7", u8}}, "32: 1 48: 7 7 1 1 1 1 1 1 84: 1", {"", u8}},
        {"and of halves", op_pooling, {{"1x1x4x4", f16}}, "32: 1 48: 4 4 4 4 1 1 1 1 84: 1", {"", f16}},
        {"one column", op_resize_nearest, {{"1x1x3x3", f16}}, "40: 4 1", {"", f16}},
        {"more channels than there are", op_resize_bilinear, {{"1x1x3x3", u8}, {"1x2x4x4", u8}}, "", {"", u8}},
        unpooled_at("a place after the plane", 3),
        unpooled_at("a place before it", -1),
        unpooled_at("no place", NAN),
        {"too few places", op_unpooling, {{"1x2x1x1", f32}, one}, "48: 2 2", to_floats},
        {"halves", op_unpooling, {{"1x1x1x1", f16}, {"1x1x1x1", f16}}, "48: 2 2", {"", f16}},
    });
    expect_refusals(tarn_unsupported, {
        {"words", op_pooling, {{"1x1x2x2", i32}}, "", {"", i32}},
        {"words", op_resize_bilinear, {{"1x1x2x2", i32}}, "40: 4 4", {"", i32}},
        {"words", op_resize_nearest, {{"1x1x2x2", i32}}, "40: 4 4", {"", i32}},
        {"bytes from floats", op_pooling3d, {{"1x1x1x1x2@18", f32}}, "48: 1 1 1 1 1 1", {"@18", u8}},
    });
}

TEST(Windows, UnpoolingPutsEachMaximumWhereItWas) {
    const Shape shape = {2, 3, 6, 10};
    std::vector<float> x(shape.elements());
    // There are 360 elements and 367 is prime, so no value comes twice and each window has one
    // maximum. Adding 1 keeps 0 free to mean an empty place.
    for (size_t i = 0; i < x.size(); ++i) x[i] = float(1 + i * 37 % 367);       // all different
    NetBuilder b;
    // The first tensor holds the maxima and the second their places, which unpool takes in that
    // order.
    const std::vector<Tensor> both = pool_with_index(b, b.input(shape), {.window = 2, .stride = 2});
    b.output(unpool(b, both[0], both[1], {shape.h, shape.w}));
    const std::vector<float> back = OpenNet(b.finish(Backend::cpu)).run({x});
    for (size_t i = 0; i < x.size(); ++i) {
        // The first index of the 2 x 2 window around i, in rows of 10. For i = 37 it is 20 + 6 =
        // 26, and the window is 26, 27, 36, 37.
        const size_t corner = i / 20 * 20 + i % 10 / 2 * 2;
        EXPECT_EQ(back[i], x[i] == std::max({x[corner], x[corner + 1], x[corner + 10], x[corner + 11]}) ? x[i] : 0)
            << i;
    }
}

TEST(Windows, OnlyMaximaHavePlaces) {
    NetBuilder b;
    // The builder accepts a request for the places of an average. The refusal shows only in the
    // status of the run.
    b.output(pool_with_index(b, b.input({1, 1, 2, 2}), {.kind = PoolKind::average, .window = 2})[1]);
    EXPECT_EQ(status_of_run(b, {{1, 2, 3, 4}}), tarn_unsupported);
}

TEST(Windows, BilinearResizeReadsAStoredTable) {
    // An output sample is first + (second - first) * weight. The table holds one entry for each
    // output column, then one for each output row.
    struct Entry {
        int32_t first, second;
        float weight;
    };
    // Laid over the start of the layer's state in the finished graph, so the order and width of
    // these fields must match what the operator stores there.
    struct State {
        uint32_t tag, tables, scratch, reserved[6], scratch_size;
    };
    // From 2 x 3 to 2 x 2. `moved`: bytes by which the table's place is off.
    const auto run = [](std::vector<Entry> table, uint32_t moved = 0, bool has_scratch = false) {
        NetBuilder b;
        // An entry is three words of 4 bytes. The weight passes through as raw bits.
        const std::span words(reinterpret_cast<const int32_t*>(table.data()), 3 * table.size());
        const LayerDescription resize = {{b.input({1, 1, 2, 3})}, {Constant::given(words, {int32_t(words.size())})}};
        // The callback writes the output's height and width at byte 40 of the layer.
        b.output(b.add_layer(op_resize_bilinear, resize, [](void* layer) {
            const int32_t size[] = {2, 2};
            std::memcpy(static_cast<std::byte*>(layer) + 40, size, sizeof size);
        })[0]);
        Blobs model = b.finish(Backend::cpu);
        TarnNet* const net = reinterpret_cast<TarnNet*>(model.graph.data());
        const uint32_t layer = entries(net, net->layers)[0];
        State& state = *reinterpret_cast<State*>(&model.graph[at<TarnLayer>(net, layer)->state]);
        // The state must be changed before OpenNet opens the model below.
        state.tables = constant(net, layer, 0)->data + moved;
        // Without scratch the layer has to read the stored table. With scratch it works out its
        // own and ignores the stored one.
        if (!has_scratch) state.scratch = state.scratch_size = 0;
        OpenNet opened(model);
        const std::vector<float> result = opened.run({{0, 4, 8, 100, 104, 108}});
        // A failed run returns its status as the only value, so refusals and results compare in
        // the same way.
        return opened.status ? std::vector{float(opened.status)} : result;
    };
    const std::vector<Entry> table = {{2, 0, 0.25f}, {1, 1, 0}, {1, 1, 0}, {0, 1, 0.5f}};
    const std::vector<float> refused = {tarn_bad_argument};
    // The first sample takes row 1 and goes a quarter of the way from 108 to 100, which is 106.
    // The third is halfway between 6 in row 0 and 106 in row 1, which is 56.
    EXPECT_EQ(run(table), (std::vector<float>{106, 104, 56, 54}));
    // Column 1 then lies at 1 x 3 / 2 = 1.5, halfway between 4 and 8.
    EXPECT_EQ(run(table, 0, true), (std::vector<float>{0, 6, 100, 106}));       // its own
    // The input has columns 0 to 2 and rows 0 and 1, so column 3, row 2 and any negative index
    // must be caught before a sample is read.
    EXPECT_EQ(run({{3, 0, 0}, {}, {}, {}}), refused);
    EXPECT_EQ(run({{}, {}, {}, {0, 2, 0}}), refused);
    EXPECT_EQ(run({{}, {-1, 0, 0}, {}, {}}), refused);
    // The table takes 48 bytes, and 84 + 48 = 132 passes that end by one word.
    EXPECT_EQ(run(table, 84), refused);                       // the weights end 128 bytes after the table begins
}

// A net planned for 12 x 14 and then given a smaller shape must return exactly what a net built
// for that shape returns.
TEST(Windows, HalvesTakeEverySmallerInput) {
    const auto model = [](int height, int width) {
        NetBuilder b(f16);
        const Tensor x = pool(b, b.input({1, 2, height, width}), {.window = 3, .stride = 2, .pad_mode = PadMode::same});
        b.output(resize_bilinear(b, pool(b, x, {.kind = PoolKind::average, .window = 2, .stride = 2}), {3, 5}));
        return b.finish(Backend::cpu);
    };
    // This one net stays open through all 120 shapes, so anything left over from an earlier shape
    // would show as a difference.
    OpenNet planned(model(12, 14));
    const std::vector<float> x = whole_numbers(2 * 12 * 14, 1);
    // From 3 the first pooling makes 2 and the second makes 1. A smaller side would leave less
    // than the window of 2 needs.
    for (int32_t height = 3; height <= 12; ++height)
        for (int32_t width = 3; width <= 14; ++width) {
            const int32_t dims[] = {1, 2, height, width};
            Tarn_Net_SetInputShape(planned.net, 0, dims);
            EXPECT_EQ(planned.run({x}), OpenNet(model(height, width)).run({x})) << height << " x " << width;
        }
}
