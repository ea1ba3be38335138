/*
 * Compares deconvolution on the CPU with plain loops, exactly and not within a tolerance, and
 * tests the helpers that reorder weights, pad and crop. Whole layers are built and run as a net,
 * while kernels and helpers are called directly with argument structs. Some tests change a few
 * fields of such a struct between calls, so later results rest on earlier assignments. Other cases
 * hand over input that doesn't fit and expect a status.
 */
#include "ops/convolution/deconvolution.h"

#include "exact_layer.h"
#include "lone_run.h"
#include "ops/convolution/deconv_crop.h"
#include "ops/convolution/deconv_reorder.h"
#include "ops/convolution/deconvolution_layer.h"
#include "ops/convolution/padded_copy.h"
#include "platform/processor.h"

namespace {
using Bytes = std::vector<uint8_t>;

ExactLayer spread(ExactType type, Shape in, int outputs, const DeconvOptions& o) {
    return {type, in, outputs, in.c / o.groups * o.kernel.h * o.kernel.w,
            [&](NetBuilder& b, Tensor x, Floats weights, Floats bias) { return deconv(b, x, o, weights, bias); }};
}

TEST(Deconvolution, EveryKernelAgreesWithThePlainScatter) {
    struct Row {
        Shape in;
        int outputs;
        DeconvOptions options;
    };
    // The last two rows have huge steps but small results, since padding cuts them down. 30 rows
    // dilated by 65536 spread over 29 + 2 * 65536 + 1 = 131102, and 2 * 65536 of padding leaves
    // 30. With a stride of 50000, 2 * 50000 + 2 less 2 * 49998 leaves 6.
    std::vector<Row> rows = {
        {{1, 3, 5, 9}, 2, {.kernel = {5, 3}, .stride = {3, 2}, .dilation = {2, 3}}},
        {{1, 3, 5, 9}, 2, {.kernel = 3, .stride = 2, .dilation = 2}},
        {{1, 2, 4, 3}, 3, {.kernel = 2, .stride = 3, .out_pad = {0, 0, 2, 1}}},
        {{1, 2, 4, 3}, 3, {.kernel = 1, .stride = {2, 1}}},
        {{2, 6, 3, 7}, 4, {.kernel = 3, .stride = 2, .pad = {2, 1, 0, 1}, .out_pad = {0, 0, 3, 2}, .groups = 2}},
        {{2, 6, 5, 35}, 6, {.kernel = 4, .stride = 2, .pad = 1, .groups = 6}},
        {{1, 5, 3, 4}, 5, {.kernel = {2, 5}, .stride = 3, .groups = 5}},
        {{2, 5, 3, 37}, 5, {.kernel = {3, 2}, .stride = {3, 2}, .groups = 5}},        // windows side by side
        {{1, 2, 1, 200000}, 2, {.kernel = 1, .groups = 2}},
        {{1, 1, 37, 61}, 33, {.kernel = 2, .stride = 2, .pad = {1, 0, 0, 1}}},        // several bands
        {{1, 3, 30, 31}, 2, {.kernel = 3, .dilation = 65536, .pad = 65536}},
        {{1, 3, 3, 3}, 2, {.kernel = 2, .stride = 50000, .pad = 49998}},
    };
    for (const auto& [kernel, stride] : {std::pair{2, 2}, {3, 1}, {3, 2}, {4, 1}, {4, 2}, {4, 4}, {8, 8}})
        rows.push_back({{1, 6, 3, 9}, 5, {.kernel = kernel, .stride = stride}});
    for (const Row& row : rows)
        for (const ExactType t : {ExactType{DataType::f32}, {DataType::f16}, {DataType::u8}, full_bytes}) {
            SCOPED_TRACE(testing::Message() << "row " << &row - rows.data() << ", " << t);
            ExactLayer l = spread(t, row.in, row.outputs, row.options);
            if (t.type == DataType::f16 && !has_half_arithmetic()) EXPECT_EQ(l.status(), tarn_unsupported);
            else EXPECT_EQ(l.run(), l.stored(plain_deconv(l.x, l.out, row.options, l.weights, l.bias)));
        }
}

TEST(Deconvolution, HalvesAsASecondInputHavePaddedRows) {
    const DeconvOptions o = {.kernel = 3, .stride = 2, .groups = 2};
    Plain x({1, 4, 3, 5}), given({4, 3, 3, 3});
    x.data = whole_numbers(x.data.size(), 1), given.data = whole_numbers(given.data.size(), 2);
    std::vector<float> weights(given.data.size());
    // The second input has its 4 input channels outermost, but plain_deconv wants outputs first,
    // so each of the 2 groups turns from 2 x 3 kernels to 3 x 2.
    deconv_weights_reorder_f32(given.data.data(), weights.data(), 2, 3, 2, 3, 3);
    NetBuilder b(DataType::f16);
    const Tensor image = b.input(x.shape), y = deconv(b, image, o, b.input(given.shape));
    b.output(y);
    EXPECT_EQ(OpenNet(b.finish(Backend::cpu)).run({x.data, given.data}),
              plain_deconv(x, b.shape(y), o, weights, {}).data);
}

TEST(Deconvolution, GenericHalvesRoundByRowThenColumnThenChannel) {
    const DeconvOptions o = {.kernel = 5, .stride = {2, 1}, .dilation = {1, 2}};
    Plain x({1, 3, 4, 11});
    std::vector<float> weights = fractions(2 * 3 * 25, 2);
    x.data = fractions(x.data.size(), 1);
    for (std::vector<float>* all : {&x.data, &weights})
        for (float& value : *all) value = float(Half(value));
    // Halves from 2048 on lie 2 apart, so adding one product at a time leaves 2048 as it is, while
    // products summed beforehand could change it. The second channel thus shows that sums begin
    // with the bias.
    const std::vector<float> bias = {0.25, 2048};             // which no product below 1 changes
    NetBuilder b(DataType::f16);
    const Tensor result = deconv(b, b.input(x.shape), o, weights, bias);
    b.output(result);

    Plain truth(b.shape(result));
    truth.fill([&](int, int c, int, int) { return bias[size_t(c)]; });
    // Each addition rounds to a half, so the nesting of these loops is part of the expected
    // result: another order can change the last bits.
    for (int place = 0; place < 4 * 11; ++place)
        for (int i = 0; i < 3; ++i)
            for (int tap = 0; tap < 25; ++tap) {
                // Place 25 is row 2, column 3. Its tap 7 is row 1, column 2 of the kernel and
                // lands on row 2 * 2 + 1 = 5, column 3 + 2 * 2 = 7.
                const int row = place / 11, column = place % 11;
                for (int c = 0; c < 2; ++c) {
                    float& sum = truth(0, c, 2 * row + tap / 5, column + 2 * (tap % 5));
                    sum = float(Half(std::fma(x(0, i, row, column), weights[size_t((c * 3 + i) * 25 + tap)], sum)));
                }
            }
    EXPECT_EQ(OpenNet(b.finish(Backend::cpu)).run({x.data}), truth.data);
}

TEST(Deconvolution, BytesAreRequantisedAndClamped) {
    const Bytes three = {3}, ones(4, 1);
    const int32_t bias[] = {5, -20, 300};
    Bytes out(4);
    TarnDeconvKernelArgsU8 a = {};
    a.src = three.data(), a.dst = out.data(), a.weights = ones.data(), a.bias = bias;
    a.in_c = a.in_h = a.in_w = a.out_c = a.bias_flag = a.multiplier = a.shift = 1;
    a.out_h = a.out_w = a.out_row_pitch = 2;
    std::vector<std::byte> scratch(deconv_scratch_bytes(a, {2, 2, 2, 2, 1, 1}));
    a.scratch = scratch.data();
    deconv_k2s2_u8(&a);
    // One sample reaches each place once: (3 * 1 + 5) * 1 >> 1 = 4.
    EXPECT_EQ(out, Bytes(4, 4));

    // A zero point equal to the sample leaves nothing but the bias, and 256 >> 8 is a factor of 1.
    // With 10 added, 5, -20 and 300 become 15, -10 and 310, clamped to 15, 0 and 255. The fourth
    // byte is still the 4 from the first kernel.
    a.scratch = nullptr, a.in_zero_point = 3, a.out_zero_point = 10, a.multiplier = 256, a.shift = 8;
    a.out_c = 3, a.out_h = a.out_w = a.out_chan_stride = 1;
    EXPECT_EQ(deconv_generic_u8(&a, {1, 1, 1, 1, 1, 1}, 1), 0);
    EXPECT_EQ(out, Bytes({15, 0, 255, 4}));
}

TEST(Deconvolution, RefusesDamagedLayers) {
    // Four groups divide the 4 outputs but not the 6 input channels. Shifts of 64 and -1 lie just
    // outside what C++ defines for a 64-bit value.
    void (*const damages[])(ExactLayer&) = {
        [](ExactLayer& l) { l.layer<DeconvolutionLayer>().group = 4; },
        [](ExactLayer& l) { l.layer<DeconvolutionLayer>().shift = 64; },
        [](ExactLayer& l) { l.layer<DeconvolutionLayer>().shift = -1; },
        [](ExactLayer& l) { l.weight_tensor().type = DataType::i32; },
    };
    for (const auto damage : damages) {
        ExactLayer l = spread({DataType::u8}, {1, 6, 2, 3}, 4, {.kernel = 2, .stride = 2});
        damage(l);
        EXPECT_EQ(l.status(), tarn_bad_argument);
    }
}

// One sample spreads over a window of 1 x 2. Fields from 112 on are a multiplier of 1, for a shift of 0.
TEST(Deconvolution, FindsItsWeightsOrRefuses) {
    using enum TarnDataType;
    const Operator& op = op_deconvolution;
    const LoneTensor sample = {"1x1x1x1", u8, {5}, 2}, other = {"1x1x1x2", u8, {9}}, real = {"1x1x1x1", f32};
    // Zero points come off first: the sample is 5 - 2 = 3, the weights are 8 - 4 = 4 and 3 - 4 =
    // -1. With 10 added for the output, 12 and -3 become 22 and 7. The 9 of the second input plays
    // no part.
    expect_results({{"bytes take their constant beside a second input", op,
                     {sample, other, {"=1x1x1x2", u8, {8, 3}, 4}}, "56: 1 2 112: 1", {"", u8, {22, 7}, 10}}});
    // With the bias flag at 96, one constant isn't enough: the first case lacks constant weights,
    // the fourth its bias.
    expect_refusals(tarn_bad_argument, {
        {"bytes whose constant is the bias", op, {sample, other, {"=1x1x1x2", i32}}, "56: 1 2 96: 1", {"", u8}},
        {"bytes without a constant", op, {sample, other}, "56: 1 2", {"", u8}},
        {"a second input of another size", op, {real, {"1x1x1x3", f32}}, "56: 1 2", {"", f32}},
        {"weights alone, with a bias", op, {real, {"=1x1x1x2", f32}}, "56: 1 2 96: 1", {"", f32}},
        {"groups that don't divide", op, {{"1x3x1x1", f32}, {"=2x2x2x2", f32}}, "48: 2 2 2 2 2 2", {"", f32}},
        {"activation 4", op, {real, {"=1x1x1x2", f32}}, "56: 1 2 135: 4", {"", f32}},
    });
    expect_refusals(tarn_unsupported, {{"words", op, {{"1x1x1x1", i32}, {"=1x1x1x2", i32}}, "56: 1 2", {"", i32}}});
}

// Two planes of 3 x 3 lose their first row and their last column; the last row is cut off and added again.
template <class T> void expect_cropped(int src_row, int dst_row, auto&& crop) {
    std::vector<T> whole(size_t(2 * 3 * src_row)), out(size_t(2 * 2 * dst_row));
    for (int i = 0; i < 18; ++i) whole[size_t(i / 3 * src_row + i % 3)] = T(float(i));
    EXPECT_EQ(crop(whole.data(), out.data()), 0);
    std::vector<float> kept;
    for (int i = 0; i < 8; ++i) kept.push_back(float(out[size_t(i / 2 * dst_row + i % 2)]));
    EXPECT_EQ(kept, (std::vector<float>{3, 4, 6, 7, 12, 13, 15, 16}));
}

TEST(Deconvolution, EveryFormOfCropCutsTheSameWindow) {
    // Three rows lose one at each end and the 1 in seventh place adds one back, which makes 2;
    // three columns lose one.
    constexpr CropEdges edges = {1, 0, 1, 1, 0, 0, 1, 0};
    expect_cropped<float>(3, 2, [&](const float* src, float* dst) {
        const DeconvCropArgs<float> args = {src, 2, 3, 3, 9, dst, 2, 2, 2, 4, edges};
        return deconv_crop_f32(&args);
    });
    // The arguments for halves give no row length, only planes of 12 and 8: rows of 3 and of 2
    // halves both take up 4.
    expect_cropped<Half>(4, 4, [&](const Half* src, Half* dst) {
        const DeconvCropArgs<Half> args = {src, 2, 3, 3, 12, dst, 2, 2, 2, 8, edges};
        return deconv_crop_f16(&args);
    });
    expect_cropped<uint8_t>(5, 7, [&](const uint8_t* src, uint8_t* dst) {
        const DeconvCropArgsU8 args = {src, 2, 3, 3, 5, 15, dst, 2, 2, 2, 7, 14, edges};
        return deconv_crop_u8(nullptr, &args);
    });
    expect_cropped<float>(3, 2, [](const float* src, float* dst) {
        return deconv_crop_f32(src, 2, 3, 3, 9, dst, 2, 2, 2, 4, 1, 0, 1, 1, 0, 0, 1, 0);
    });
    expect_cropped<Half>(4, 4, [](const Half* src, Half* dst) {
        return deconv_crop_f16(src, 2, 3, 3, 12, dst, 2, 2, 2, 8, 1, 0, 1, 1, 0, 0, 1, 0);
    });
    expect_cropped<uint8_t>(5, 7, [](const uint8_t* src, uint8_t* dst) {
        return deconv_crop_u8(src, 2, 3, 3, 5, 15, dst, 2, 2, 2, 7, 14, 1, 0, 1, 1, 0, 0, 1, 0);
    });
}

TEST(Deconvolution, CropsStayWithinTheirSource) {
    const Bytes whole = {1, 2, 3, 4, 5, 6, 7, 8, 9};
    Bytes out(4);
    const auto crop = [&](int height, int width, CropEdges e) {
        const DeconvCropArgsU8 args = {whole.data(), 1, 3, 3, 3, 9, out.data(), 1, height, width, 2, 4, e};
        return deconv_crop_u8(&args);
    };
    // Cutting one column of 3 leaves 2, not the 3 asked for.
    EXPECT_EQ(crop(2, 3, {1, 1, 0, 0, 0, 0, 0, 0}), 2);
    // The height adds up, 3 - 2 + 1 = 2, but the window would end a row below the source.
    EXPECT_EQ(crop(2, 2, {2, 1, 0, 0, 0, 0, 1, 0}), 2);
    // Again 3 + 1 - 2 = 2 adds up, but the window would begin above the source.
    EXPECT_EQ(crop(2, 2, {-1, 1, 2, 0, 0, 0, 0, 0}), 2);
    // Has to come before the crop that succeeds: it shows that the refused ones wrote nothing.
    EXPECT_EQ(out, Bytes(4));
    EXPECT_EQ(crop(2, 2, {1, 1, 0, 0, 0, 0, 0, 0}), 0);
    EXPECT_EQ(out, Bytes({5, 6, 8, 9}));
}

TEST(Deconvolution, FloatsArePadded) {
    const std::vector<float> given = {1, 2};
    std::vector<float> out(6);
    // One row of 2 grows to two rows of 3, with a new column on the left and a new row below. Mode
    // 0 fills them with 9; mode 1 repeats the nearest value, so both rows become 1 1 2.
    TarnPadArgs a = {given.data(), 1, 1, 2, 2, 0, 0, 1, 1, 0, 9, 6, out.data()};
    EXPECT_EQ(deconv_pad_input_f32(&a), 0);
    EXPECT_EQ(out, (std::vector<float>{9, 1, 2, 9, 9, 9}));
    a.mode = 1;
    EXPECT_EQ(deconv_pad_input_f32(&a), 0);
    EXPECT_EQ(out, (std::vector<float>{1, 1, 2, 1, 1, 2}));
    a.pad_left = -1;
    EXPECT_EQ(deconv_pad_input_f32(&a), tarn_bad_argument);
    // pad_left is still -1, so the 100 shows that the null pointer is noticed before the padding.
    a.dst = nullptr;
    EXPECT_EQ(deconv_pad_input_f32(&a), 100);
}

TEST(Deconvolution, BytesAreReorderedAndPadded) {
    const Bytes given = {0, 1, 10, 11, 20, 21};
    Bytes out(6);
    deconv_weights_reorder_u8(given.data(), out.data(), 1, 2, 3, 1, 1);
    EXPECT_EQ(out, Bytes({0, 10, 20, 1, 11, 21}));

    TarnPadArgsU8 a = {&given[2], 1, 1, 2, 2, out.data(), 1, 2, 3, 3, 1, 1, 128, 0};
    EXPECT_EQ(deconv_pad_input_u8(&a), 0);
    EXPECT_EQ(out, Bytes({128, 128, 128, 128, 10, 11}));
    a.mode = 1;
    EXPECT_EQ(deconv_pad_input_u8(&a), 0);
    EXPECT_EQ(out, Bytes({10, 10, 11, 10, 10, 11}));
    a.dst_channels = 2;
    EXPECT_EQ(deconv_pad_input_u8(&a), -1);
}
}
