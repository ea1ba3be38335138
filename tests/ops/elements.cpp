// The element-wise kernels of the CPU: numbers worked out by hand, and what they refuse.
#include "ops/elements/elements.h"

#include "common/check.h"
#include "lone_run.h"
#include "open_net.h"

namespace {
using enum TarnDataType;
const LoneTensor floats = {"1x2x3x5", f32}, halves = {"1x2x3x5", f16}, bytes = {"1x2x3x5", u8},
                 words = {"1x2x3x5", i32}, volume = {"1x2x3x5x2@18", f32};
const LoneTensor to_floats = {"", f32}, to_halves = {"", f16}, to_bytes = {"", u8}, to_words = {"", i32},
                 to_volume = {"@18", f32};

LoneTensor row(std::vector<double> values, int32_t zero_point = 0, float scale = 1) {
    return {"1x1x1x" + std::to_string(values.size()), u8, values, zero_point, scale};
}
}

TEST(Elements, BytesHoldToTheBit) {
    const LoneTensor one = row({1}), none = row({0});
    expect_results({
        {"ReLU between equal scales", op_relu, {row({200, 128, 100}, 128)}, "", {"", u8, {200, 128, 128}, 128}},
        {"ReLU that doubles", op_relu, {row({100, 200}, 0, 2)}, "", {"", u8, {200, 255}}},
        {"ReLU beyond 32 bits", op_relu, {row({60, 200, 255}, 0, 4)}, "", {"", u8, {240, 255, 255}}},
        {"PReLU", op_prelu, {row({200, 100}, 128), {"=1", i32, {64}}}, "32: 128 7", {"", u8, {200, 114}, 128}},
        {"PReLU beyond 32 bits", op_prelu, {row({228, 28}, 128), {"=1", i32, {1 << 29}}}, "32: 0x40000000 30",
         {"", u8, {160, 10}, 60}},
        {"hard swish", op_hardswish, {row({128, 130, 127, 200, 100}, 128)}, "32: 256 43 8",
         {"", u8, {10, 12, 10, 82, 10}, 10}},
        {"hard swish beyond 32 bits", op_hardswish, {row({100})}, "32: 0x40000000 0x8000000 30", {"", u8, {100}}},
        {"sigmoid's table", op_sigmoid, {row({200, 199})}, "232: 77", {"", u8, {77, 0}}},
        {"tanh's table", op_tanh, {row({255, 0})}, "32: 9 284: 0x21000000", {"", u8, {0x21, 9}}},
        {"a sum", op_eltwise, {row({138, 129, 127}, 128), row({138, 128, 128}, 128)}, "36: 0x200000 0x200000",
         {"", u8, {138, 129, 128}, 128}},
        {"a sum that saturates", op_eltwise, {row({255, 0, 131}, 128), row({255, 0, 128}, 128)},
         "36: 0x800000 0x800000", {"", u8, {255, 0, 134}, 128}},
        {"a sum beyond 32 bits", op_eltwise, {row({255, 0}), row({255, 0}), row({0, 255})},
         "36: 0x600000 0x600000 -0x600000", {"", u8, {255, 0}}},
        {"a sum shifted to the left", op_eltwise, {row({3}), row({4})}, "36: 1 2 76: -2", {"", u8, {44}}},
        {"a product", op_eltwise, {row({3}), row({5})}, "32: 0 1 76: 1", {"", u8, {8}}},
        {"a product of many", op_eltwise, std::vector(9, row({255, 0, 101}, 100)), "32: 3 0x40000000 76: 30",
         {"", u8, {255, 0, 8}, 7}},
        // As a float, the multiplier is a half; as an integer, a little less.
        {"a sum of three in floats", op_eltwise, {one, none, none}, "36: 0x1fffffff 76: 30", {"", u8, {1}}, 282},
        {"a sum of three in integers", op_eltwise, {one, none, none}, "36: 0x1fffffff 76: 30", {"", u8, {0}}, 283},
        {"a sum of two in integers", op_eltwise, {one, none}, "36: 0x1fffffff 76: 30", {"", u8, {0}}, 282},
        {"a product of three in floats", op_eltwise, {one, one, one}, "32: 0 0x1fffffff 76: 30",
         {"", u8, {4}, 3}, 282},
        {"a sum of volumes", op_eltwise, {{"1x1x1x1x2@18", u8, {9, 13}, 9}, {"1x1x1x1x2@18", u8, {70, 69}, 70}},
         "36: 3 2 76: 2", {"@18", u8, {5, 8}, 5}},
        {"channel scale", op_channel_scale, {row({2}), row({100, 255})}, "32: 0x200000", {"", u8, {100, 255}}},
        {"channel scale with an addend", op_channel_scale, {row({1}, 4), row({30}, 20), row({9}, 2)}, "32: 3 5 2",
         {"", u8, {36}, 50}},
        {"scale by words", op_scale, {row({0, 1, 2, 255}), {"=1", i32, {1}}, {"=1", i32}}, "40: 1",
         {"", u8, {0, 1, 1, 128}}},
        {"scale by bytes knows no zero points", op_scale, {row({10, 1}, 7), {"=1", u8, {12}, 10}, {"=1", i32, {-5}}},
         "36: 3 2", {"", u8, {10, 0}, 99}},
        {"scale by bytes rounded up to four", op_scale, {row({10}), {"=1x4", u8, {12, 0, 0, 0}}}, "36: 1 3",
         {"", u8, {15}}},
        {"dequantised", op_dequantize, {row({128, 130, 0}, 128, 0.5f)}, "", {"", f32, {0, 1, -64}}},
        {"normalized", op_normalize, {row({255, 0}, 9)}, "32: 127.0 48: 0.25", {"", f32, {32, -31.75}}},
    });
}

TEST(Elements, RealNumbersAtTheirEdges) {
    expect_results({
        {"ReLU of minus zero", op_relu, {{"1x1x1x2", f32, {-0.0, 3.5}}}, "", {"", f32, {0, 3.5}}},
        {"bounds that cross", op_clamp, {{"1x2x1x2", f16, {-9, 9}}, {"=1x2@2", f16, {6, 1}}, {"=1x2@2", f16, {0, 2}}},
         "", {"", f16, {0, 6, 2, 2}}},
        {"a cast", op_cast, {{"1x1x1x5", f32, {-2.7, 3.9, 3e9, -3e9, NAN}}}, "32: 4",
         {"", i32, {-2, 3, INT32_MAX, INT32_MIN, 0}}},
        {"equality", op_equal_select, {{"1x1x1x3", f32, {NAN, -0.0, 2}}, {"1x1x1x3", f32, {NAN, 0, 3}}}, "",
         {"", f32, {0, -0.0, 0}}},
        {"a rectified NaN in a volume", op_eltwise, std::vector(2, LoneTensor{"1x1x1x1x2@18", f32, {NAN, 1}}), "80: 1",
         {"@18", f32, {0, 2}}},
        {"volumes are added in turns", op_eltwise,
         {{"1x1x1x1x1@18", f32, {1e30}}, {"1x1x1x1x1@18", f32, {1}}, {"1x1x1x1x1@18", f32, {-1e30}},
          {"1x1x1x1x1@18", f32, {1}}, {"1x1x1x1x1@18", f32, {3}}}, "", {"@18", f32, {5}}},
        {"halves scaled, with floats for slopes", op_scale,
         {{"1x2x1x1", f16, {-4}}, {"=1x2@2", f16, {2}}, {"=1x2@2", f16, {1}}, {"=1x2@2", f32, {0.5, 0.25}}}, "44: 3",
         {"", f16, {-3.5, -1.75}}},
        {"factors rounded up to four", op_scale, {{"1x2x1x2", f32, {1}}, {"=1x4@2", f32, {5, 6, 0, 0}}}, "",
         {"", f32, {5, 5, 6, 6}}},
        {"factors for each element of whole planes", op_scale, {{"1x2x1x2", f32, {1}}, {"=2x2@0", f32, {5, 6, 7, 8}}},
         "", {"", f32, {5, 6, 7, 8}}},
        {"factors for each element without an axis of items", op_scale,
         {{"1x1x3x2", f32, {1}}, {"=1x3x2@0", f32, {5, 6, 7, 8, 9, 10}}}, "", {"", f32, {5, 6, 7, 8, 9, 10}}},
        {"factors for each element, their count rounded up", op_scale,
         {{"1x1x3x1", f32, {1}}, {"=1x4@0", f32, {5, 6, 7, 0}}}, "", {"", f32, {5, 6, 7}}},
    });
}

TEST(Elements, SigmoidAndTanhAreAsGoodAsTheLibrary) {
    constexpr int steps = 20000;
    std::vector<float> x;
    for (int i = -steps; i <= steps; ++i) x.push_back(100.0f * float(i) / steps);
    const auto worst = [&](Tensor (*call)(NetBuilder&, Tensor), double (*truth)(double)) {
        NetBuilder b;
        b.output(call(b, b.input({1, 1, 1, int(x.size())})));
        const std::vector<float> y = OpenNet(b.finish(Backend::cpu)).run({x});
        double most = 0;
        for (size_t i = 0; i < x.size(); ++i)
            most = std::max(most, std::isnan(y[i]) ? 1 : std::abs(y[i] - truth(x[i])));
        return most;
    };
    EXPECT_LE(worst(sigmoid, [](double v) { return 1 / (1 + std::exp(-v)); }), 1e-6);
    EXPECT_LE(worst(ops::tanh, [](double v) { return std::tanh(v); }), 1e-6);
}

TEST(Elements, BytesHaveOnlyTheActivationsThatTheirRangeImplies) {
    const auto status = [](Act act, Range range) {
        NetBuilder b(u8);
        const Tensor x = b.input({1, 1, 2, 2}, {.range = Range{-9, 9}});
        const float slope[] = {0.5f};
        b.output(b.fix(eltwise(b, {x, x}, Combine::sum, {.act = act, .slopes = slope}), {.range = range}));
        return guarded([&] { return OpenNet(b.finish(Backend::cpu)).status; });
    };
    EXPECT_EQ(status(Act::relu6, {0, 6}), tarn_ok);
    EXPECT_EQ(status(Act::relu6, {0, 7}), tarn_unsupported);
    EXPECT_EQ(status(Act::relu, {-1, 6}), tarn_unsupported);
    EXPECT_EQ(status(Act::prelu, {0, 6}), tarn_unsupported);
}

TEST(Elements, RefuseWhatTheyDoNotCompute) {
    const LoneTensor of_channels = {"=1x2@2", f32};
    expect_refusals(tarn_unsupported, {
        {"ReLU of words", op_relu, {words}, "", to_words},
        {"ReLU6 of words", op_relu6, {words}, "", to_words},
        {"PReLU of words", op_prelu, {words, of_channels}, "", to_words},
        {"sigmoid of words", op_sigmoid, {words}, "", to_words},
        {"hard sigmoid of halves", op_hard_sigmoid, {halves}, "", to_halves},
        {"clamped bytes", op_clamp, {bytes, of_channels, of_channels}, "", to_floats},
        {"normalized words", op_normalize, {words}, "", to_floats},
        {"scaled words", op_scale, {words, of_channels}, "", to_words},
        {"bytes scaled by floats", op_scale, {bytes, of_channels}, "", to_bytes},
        {"a sum of words", op_eltwise, {words, words}, "", to_words},
        {"a difference", op_eltwise, {floats, floats}, "32: 5", to_floats},
        {"a quotient of three", op_eltwise, {floats, floats, floats}, "32: 6", to_floats},
        {"the larger of bytes", op_eltwise, {bytes, bytes}, "32: 2", to_bytes},
        {"a product of volumes", op_eltwise, {volume, volume}, "32: 0", to_volume},
        {"whole planes of factors", op_channel_scale, {floats, floats}, "", to_floats},
        {"equal halves", op_equal_select, {halves, halves}, "", to_halves},
    });
}

TEST(Elements, RefuseWhatDoesNotFit) {
    const LoneTensor of_channels = {"=1x2@2", f32}, factors = {"1x2x1x1", f32};
    expect_refusals(tarn_bad_argument, {
        {"tanh of words", op_tanh, {words}, "", to_words},
        {"too few slopes", op_prelu, {{"1x3x1x1", f32}, {"=2", f32}}, "", to_floats},
        {"one multiplier for all slopes", op_prelu, {bytes, {"=1", i32}}, "", to_bytes},
        {"a shift beyond 64 bits", op_hardswish, {bytes}, "40: 32", to_bytes},
        {"bounds in another layout", op_clamp, {floats, {"=1x2@0", f32}, of_channels}, "", to_floats},
        {"no lower bounds", op_clamp, {floats, of_channels}, "", to_floats},
        {"five channels to normalize", op_normalize, {{"1x5x1x1", f32}}, "", to_floats},
        {"a cast to nothing", op_cast, {floats}, "", to_words},
        {"a cast into floats", op_cast, {floats}, "32: 4", to_floats},
        {"floats to dequantise", op_dequantize, {floats}, "", to_floats},
        {"halves from bytes", op_dequantize, {bytes}, "", to_halves},
        {"factors in another layout", op_scale, {floats, {"=1x2@1", f32}}, "", to_floats},
        {"too few factors for each element", op_scale, {floats, {"=1x2@0", f32}}, "", to_floats},
        {"factors for larger planes", op_scale, {floats, {"=1x2x3x6@0", f32}}, "", to_floats},
        {"factors for planes on their side", op_scale, {floats, {"=1x2x5x3@0", f32}}, "", to_floats},
        {"factors whose planes are rounded up", op_scale, {floats, {"=2x16@0", f32}}, "", to_floats},
        {"a quotient of bytes", op_eltwise, {bytes, bytes}, "32: 6", to_bytes},
        {"bytes with a constant", op_eltwise, {bytes, {"=1x2@2", u8}}, "", to_bytes},
        {"a sum of bytes with one for a channel", op_eltwise, {bytes, {"1x2x1x1", u8}}, "", to_bytes},
        {"a product of bytes with fewer channels", op_eltwise, {bytes, {"1x1x3x5", u8}}, "32: 0", to_bytes},
        {"a sum of nine bytes", op_eltwise, std::vector(9, bytes), "", to_bytes},
        {"a sum of 21", op_eltwise, std::vector(21, floats), "", to_floats},
        {"a volume with fewer slices", op_eltwise, {volume, {"1x2x3x5x1@18", f32}}, "", to_volume},
        {"a volume with fewer items", op_eltwise, {{"2x2x3x5x2@18", f32}, volume}, "", to_volume},
        {"ReLU6 of a volume", op_eltwise, {volume, volume}, "80: 2", to_volume},
        {"features with fewer channels", op_channel_scale, {{"1x3x1x1", f32}, floats}, "", to_floats},
        {"a smaller addend", op_channel_scale, {factors, floats, factors}, "", to_floats},
        {"features of another type", op_channel_scale, {factors, bytes}, "", to_floats},
        {"three slopes for two channels", op_channel_scale, {factors, floats, {"=1x3", f32}}, "44: 3", to_floats},
        {"no such activation", op_channel_scale, {factors, floats}, "44: 4", to_floats},
        {"less to compare with", op_equal_select, {floats, factors}, "", to_floats},
        {"bytes to compare with", op_equal_select, {floats, bytes}, "", to_floats},
        {"ELU of bytes", op_elu, {bytes}, "", to_floats},
    });
}
