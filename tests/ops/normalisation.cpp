// Softmax, the norms and their neighbours on the CPU: numbers worked out by hand, long sums, and what they refuse.
#include "ops/normalisation/normalisation.h"

#include <numeric>

#include "lone_run.h"
#include "open_net.h"
#include "ops/windows/windows.h"

namespace {
using enum TarnDataType;
}

// Worked by hand: 1, 3 has mean 2 and deviation 1, so it becomes −1, 1; with 5 as both scale and
// shift that is 0, 10, and the activation at offset 40 cuts 10 to 6. Epsilon is converted to
// squared input steps: 4 / 0.5² = 16, added to the variance 9 of 7, 13, gives a root of 5, and 3 /
// 5 / 0.02 = 30 steps either side of 50.
TEST(Normalisation, HoldsToTheBit) {
    // The table at offset 48 weighs each input by its distance below the largest: 65535 for none,
    // 32768 for one step, 0 further down. So 10, 9, 8 get 2/3, 1/3 and 0 of 256 steps, that is
    // 171, 85 and 0, each moved by the zero point 3.
    const LoneTensor shares = {"", u8, {174, 88, 3}, 3, 1.0f / 256};
    // The integer mean drops its fraction: 0, 1, 2, 4 has mean 1, not 1.75, hence variance 11 / 4,
    // and 3 / 1.658 / 0.125 rounds to 14 above the zero point 100. Means of bytes do round, 0.5 to
    // 1. Where the output step is tiny, results clamp to 0 or 255.
    expect_results({
        {"softmax of a row", op_softmax, {{"1x1x1x3", u8, {10, 9, 8}}}, "32: 3 48: 0x8000ffff", shares},
        {"softmax of channels", op_softmax, {{"1x3x1x1", u8, {255, 254, 0}}}, "48: 0x8000ffff", shares},
        {"softmax beyond 32 bits", op_softmax, {{"1x2x1x1", u8, {1, 0}}}, "48: 0xffff", {"", u8, {255, 0}, 0, 1e-4f}},
        {"a mean that is cut", op_instance_norm, {{"1x1x2x2", u8, {0, 1, 2, 4}}}, "",
         {"", u8, {95, 100, 105, 114}, 100, 0.125f}},
        {"epsilon in steps of the input", op_instance_norm, {{"1x1x1x2", u8, {7, 13}, 0, 0.5f}}, "32: 4.0",
         {"", u8, {20, 80}, 50, 0.02f}},
        {"a norm beyond 32 bits", op_instance_norm, {{"1x1x1x2", u8, {0, 255}}}, "", {"", u8, {0, 255}, 9, 0x1p-20f}},
        {"one constant as scale and shift", op_instance_norm, {{"1x1x1x2", f32, {1, 3}}, {"=1", f32, {5}}}, "36: 4 2",
         {"", f32, {0, 6}}},
        {"means of bytes", op_reduction, {{"1x3x1x2", u8, {0, 1, 0, 0, 255, 255}}}, "44: 1 1", {"", u8, {1, 0, 255}}},
        {"the largest below 0", op_reduction, {{"1x2x1x1", f32, {-3, -2}}}, "32: 5 0 1", {"", f32, {-2}}},
        {"ties are all marked", op_max_mask, {{"1x2x1x2", u8, {1, 0, 3, 0}}}, "", {"", u8, {0, 255, 255, 255}}},
        {"NaN takes the index", op_argmax, {{"1x1x3x3", f32, {NAN, 5, 2, 2, NAN, 1, -INFINITY, -INFINITY, -INFINITY}}},
         "32: 3", {"", f32, {1, 1, 0}}},
        {"NaN spoils its place", op_max_sum_norm, {{"1x2x1x2", f32, {NAN, 2, 1, 2}}}, "36: 2.0",
         {"", f32, {0, float(1 / 6.0), 0, float(1 / 6.0)}}},
        {"nothing but zeros", op_lp_normalize, {{"1x2x1x1", f16}}, "", {"", f16, {0, 0}}},
    });
}

TEST(Normalisation, RefusesWhatDoesNotFit) {
    const LoneTensor floats = {"1x2x3x5", f32}, halves = {"1x2x3x5", f16}, bytes = {"1x2x3x5", u8};
    const LoneTensor words = {"1x2x3x5", i32};
    const LoneTensor to_floats = {"", f32}, to_halves = {"", f16}, to_bytes = {"", u8}, to_words = {"", i32};
    // Some of these differ from an accepted record in one field only: the largest is taken over
    // channels but not over planes. The single scale is too few because the input has two
    // channels.
    expect_refusals(tarn_bad_argument, {
        {"words", op_instance_norm, {words}, "", to_words},
        {"a fourth activation", op_instance_norm, {floats}, "40: 4", to_floats},
        {"too few scales", op_instance_norm, {floats, {"=1", f32}}, "36: 4", to_floats},
        {"words", op_lp_normalize, {words}, "", to_words},
        {"the largest of planes", op_reduction, {floats}, "32: 5 0 0 1 1", to_floats},
        {"the smallest of channels", op_reduction, {floats}, "32: 6 0 1", to_floats},
        {"rows alone", op_reduction, {floats}, "48: 1", to_floats},
        {"sums of bytes", op_reduction, {bytes}, "32: 1 0 0 1 1", to_bytes},
        {"channels of bytes", op_reduction, {bytes}, "40: 1", to_bytes},
    });
    // These must answer with the other status, and which one is due depends on the operator: words
    // are a bad argument to the norms but unsupported by softmax. The mean of halves uses the very
    // setting that passes for bytes above.
    expect_refusals(tarn_unsupported, {
        {"softmax of items", op_softmax, {floats}, "32: 0", to_floats},
        {"softmax of words", op_softmax, {words}, "", to_words},
        {"argmax of all places", op_argmax, {floats}, "32: 7", to_floats},
        {"argmax as bytes", op_argmax, {floats}, "32: 1", to_bytes},
        {"a mean of halves", op_reduction, {halves}, "44: 1 1", to_halves},
        {"a mask of halves", op_max_mask, {halves}, "", to_halves},
        {"another norm", op_lp_normalize, {floats}, "32: 1.0", to_floats},
        {"a norm of columns", op_lp_normalize, {floats}, "36: 2", to_floats},
        {"a norm of bytes", op_lp_normalize, {bytes}, "", to_floats},
    });
}

// Summed as halves, such a plane would stop growing after a few thousand samples.
TEST(Normalisation, LargePlanesOfHalvesKeepTheirPrecision) {
    constexpr Shape shape = {1, 1, 320, 320};
    constexpr double tolerance = 0x1p-10;
    std::vector<float> x = fractions(shape.elements(), 1);
    // Moves the samples to 2 to 4, so that their sum, about 307200, is far past the largest half,
    // 65504. Rounding them here makes the expected values rest on just what the net stores.
    for (float& v : x) v = float(Half(v + 3));
    const auto result = [&](auto&& describe) {
        NetBuilder b(f16);
        b.output(describe(b, b.input(shape)));
        return OpenNet(b.finish(Backend::cpu)).run({x});
    };
    const double count = double(x.size()), mean = std::accumulate(x.begin(), x.end(), 0.0) / count;
    double squares = 0;
    for (const float v : x) squares += (v - mean) * (v - mean);

    // Both options cover the plane with one window. The 400 × 400 one must divide by the 102400
    // samples it really covers; dividing by 160000 would give 0.64 of the mean.
    for (const PoolOptions& o : {PoolOptions{.kind = PoolKind::average, .whole_plane = true},
                                 PoolOptions{.kind = PoolKind::average, .window = 400, .stride = 400}})      // clipped
        EXPECT_NEAR(result([&](NetBuilder& b, Tensor in) { return pool(b, in, o); })[0], mean, tolerance * mean);
    const std::vector<float> normed =
        result([](NetBuilder& b, Tensor in) { return instance_norm(b, in, {.epsilon = 0}); });
    double farthest = 0;
    for (size_t i = 0; i < x.size(); ++i)
        farthest = std::max(farthest, std::abs(normed[i] - (x[i] - mean) / std::sqrt(squares / count)));
    // The bound is relative to the largest result, about 1.7, since results near 0 have no useful
    // relative error.
    EXPECT_LE(farthest, tolerance * std::ranges::max(normed));
}
