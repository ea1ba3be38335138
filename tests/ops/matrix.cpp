// Products of matrices on the CPU: numbers worked out by hand, what they refuse, and their scratch.
#include "ops/matrix/matrix.h"

#include "common/check.h"
#include "lone_run.h"
#include "open_net.h"

namespace {
using enum TarnDataType;
}

// Above 2048 halves are 2 apart, so a sum kept in them would stick at 2048 and not reach 5000.
// With zero points, the inputs less 10 are 3 and −5 and the weights less 20 are 7, 0 and 0, 4, so
// the sums with their bias are 121 and −21; times 3, shifted by 2 and rounded they are 91 and −16,
// and 50 more gives 141 and 34. In the last case 40000 · 255 · 255 = 2601000000 doesn't fit a
// signed word and would wrap to a negative sum.
TEST(Matrix, HoldsToTheBit) {
    expect_results({
        {"two inputs", op_matmul, {{"1x1x2x3", f32, {1, 2, 3, 4, 5, 6}}, {"1x1x3x2", f32, {1, 0, 0, 1, 1, 1}}}, "",
         {"", f32, {4, 5, 10, 11}}},
        {"one input as both", op_matmul, {{"1x1x2x2", f16, {1, 2, 3, 4}}}, "", {"", f16, {7, 10, 15, 22}}},
        {"halves aren't summed as halves", op_matmul, {{"1x1x1x5000", f16, {1}}, {"1x1x5000x1", f16, {1}}}, "",
         {"", f16, {5000}}},
        {"halves of a sum round up", op_inner_product, {{"1x2x1x1", u8, {1, 2}}, {"=3x2", u8, {1, 2, 0, 2, 255, 255}}},
         "32: 1 1 52: 3", {"", u8, {3, 2, 255}}},
        {"zero points and a bias", op_inner_product,
         {{"1x1x1x2", u8, {13, 5}, 10}, {"=2x2", u8, {27, 20, 20, 24}, 20}, {"=2", i32, {100, -1}}},
         "32: 3 2 44: 1 52: 2", {"", u8, {141, 34}, 50}},
        {"a sum beyond 32 bits", op_inner_product, {{"1x1x200x200", u8, {255}}, {"=1x40000", u8, {255}}}, "32: 1 20",
         {"", u8, {255}}},
    });
}

TEST(Matrix, RefusesWhatDoesNotFit) {
    const LoneTensor square = {"1x1x3x3", f32}, to_floats = {"", f32};
    // The values don't matter here, just extents and fields. Too few weights, for example: two
    // outputs of a 3 x 3 input need 18, and 2 x 8 are 16.
    expect_refusals(tarn_bad_argument, {
        {"another layout", op_matmul, {{"1x1x3x3@2", f32}}, "", to_floats},
        {"no constant", op_matmul, {square}, "36: 2 3", to_floats},
        {"too few weights", op_inner_product, {square, {"=2x8", f32}}, "52: 2", to_floats},
        {"no bias", op_inner_product, {square, {"=1x9", f32}}, "44: 1", to_floats},
        {"a fourth activation", op_inner_product, {square, {"=1x9", f32}}, "64: 4", to_floats},
        {"fewer rows than the input", op_inner_product, {square, {"=3x3", f32}}, "", to_floats},
        {"no shift", op_inner_product, {{"1x1x1x1", u8}, {"=1", u8}}, "36: 64", {"", u8}},
    });
    expect_refusals(tarn_unsupported, {
        {"another depth", op_matmul, {square, {"=1x1x4x3", f32}}, "36: 2 3", to_floats},
        {"another width", op_matmul, {square, {"=1x1x3x2", f32}}, "36: 2 3", to_floats},
        {"more items than the output has", op_matmul, {square, {"2x1x3x3", f32}}, "", to_floats},
        {"other channels", op_matmul, {{"1x3x3x3", f32}, {"1x2x3x3", f32}}, "", to_floats},
        {"bytes", op_matmul, {{"1x1x3x3", u8}}, "", to_floats},
        {"rows into other channels", op_inner_product, {{"1x3x1x4", f32}, {"=2x4", f32}}, "52: 2", to_floats},
        {"words", op_inner_product, {{"1x2x1x1", i32}, {"=1x2", i32}}, "", {"", i32}},
    });

    // Bytes have no activation: their range has to do the same.
    const std::vector<float> ones(4, 1);
    // An output range of −1 to 1 can't stand in for relu, as it keeps negative results, so
    // finish() has to throw; prelu is refused likewise, even with slopes of 1.
    for (const Act act : {Act::relu, Act::prelu}) {
        NetBuilder b(u8);
        const Format signed_range = {.range = Range{-1, 1}};
        const Tensor x = b.input({1, 4, 1, 1}, signed_range);
        b.output(b.fix(inner_product(b, x, {.act = act, .slopes = ones}, ones), signed_range));
        EXPECT_THROW(b.finish(Backend::cpu), Fault);
    }
}

// Its planes are rounded up, but behind its last row there is nothing.
TEST(Matrix, AConstantMayBeTheEndOfTheWeights) {
    NetBuilder b;
    const std::vector<float> matrix = {1, 2, 3, 4, 5, 6, 7, 8, 9};
    b.output(matmul(b, b.input({1, 1, 1, 3}), {matrix, {1, 1, 3, 3}}));
    Blobs model = b.finish(Backend::cpu);
    TarnNet* const graph = reinterpret_cast<TarnNet*>(model.graph.data());
    TarnTensor& stored = *constant(graph, entries(graph, graph->layers)[0], 0);
    stored.align[1] = 4;
    // Cuts the blob behind the ninth float, so that reading a rounded plane would leave it. The
    // tensor's offset counts from 8 bytes before the blob, hence the −8.
    graph->weights_size = stored.data - 8 + uint32_t(matrix.size() * sizeof(float));
    model.weights.resize(graph->weights_size);
    EXPECT_EQ(OpenNet(model).run({{1, 0, 2}}), (std::vector<float>{15, 18, 21}));
}

// So deep that the right matrix is staged in parts, whose size goes up and down with the depth.
TEST(Matrix, ADeepProductTakesEverySmallerInput) {
    constexpr int deepest = 340, columns = 210;
    NetBuilder b;
    const Tensor row = b.input({1, 1, 1, deepest});
    b.output(matmul(b, row, b.input({1, 1, deepest, columns})));
    OpenNet planned(b.finish(Backend::cpu));
    const std::vector<float> ones(deepest * columns, 1);
    // Memory is planned for the deepest product, and each smaller one has to fit it. Ones times
    // ones sum to the depth, so at 310 each of the 210 results is 310.
    for (int32_t depth = deepest - 30; depth <= deepest; ++depth) {
        const int32_t left[] = {1, 1, 1, depth}, right[] = {1, 1, depth, columns};
        Tarn_Net_SetInputShape(planned.net, 0, left);
        Tarn_Net_SetInputShape(planned.net, 1, right);
        EXPECT_EQ(planned.run({ones, ones}), std::vector<float>(columns, float(depth)));
    }
}
