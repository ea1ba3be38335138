#include "ops/convolution/deconvolution.h"

#include "exact_layer.h"
#include "ops/convolution/deconv_crop.h"
#include "ops/convolution/deconv_reorder.h"
#include "ops/convolution/deconvolution_layer.h"
#include "ops/frame/padded_copy.h"

namespace {
using Bytes = std::vector<uint8_t>;

ExactLayer spread(DataType type, Shape in, int outputs, const DeconvOptions& o) {
    return {type, in, outputs, in.c / o.groups * o.kernel.h * o.kernel.w,
            [&](NetBuilder& b, Tensor x, Floats weights, Floats bias) { return deconv(b, x, o, weights, bias); }};
}

TEST(Deconvolution, EveryKernelAgreesWithThePlainScatter) {
    struct Row {
        Shape in;
        int outputs;
        DeconvOptions options;
    };
    std::vector<Row> rows = {
        {{1, 3, 5, 9}, 2, {.kernel = {5, 3}, .stride = {3, 2}, .dilation = {2, 3}}},
        {{1, 3, 5, 9}, 2, {.kernel = 3, .stride = 2, .dilation = 2}},
        {{1, 2, 4, 3}, 3, {.kernel = 2, .stride = 3, .out_pad = {0, 0, 2, 1}}},
        {{1, 2, 4, 3}, 3, {.kernel = 1, .stride = {2, 1}}},
        {{2, 6, 3, 7}, 4, {.kernel = 3, .stride = 2, .pad = {2, 1, 0, 1}, .out_pad = {0, 0, 3, 2}, .groups = 2}},
        {{2, 6, 5, 35}, 6, {.kernel = 4, .stride = 2, .pad = 1, .groups = 6}},
        {{1, 5, 3, 4}, 5, {.kernel = {2, 5}, .stride = 3, .groups = 5}},
        {{1, 1, 37, 61}, 33, {.kernel = 2, .stride = 2, .pad = {1, 0, 0, 1}}},        // several bands
    };
    for (const auto& [kernel, stride] : {std::pair{2, 2}, {3, 1}, {3, 2}, {4, 1}, {4, 2}, {4, 4}, {8, 8}})
        rows.push_back({{1, 6, 3, 9}, 5, {.kernel = kernel, .stride = stride}});
    for (const Row& row : rows)
        for (const DataType type : {DataType::f32, DataType::f16, DataType::u8}) {
            ExactLayer l = spread(type, row.in, row.outputs, row.options);
            EXPECT_EQ(l.run(), l.stored(plain_deconv(l.x, l.out, row.options, l.weights, l.bias)))
                << "row " << &row - rows.data() << ", type " << int(type);
        }
}

TEST(Deconvolution, HalvesAsASecondInputHavePaddedRows) {
    const DeconvOptions o = {.kernel = 3, .stride = 2, .groups = 2};
    Plain x({1, 4, 3, 5}), given({4, 3, 3, 3});
    x.data = whole_numbers(x.data.size(), 1), given.data = whole_numbers(given.data.size(), 2);
    std::vector<float> weights(given.data.size());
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
    const std::vector<float> bias = {0.25, 2048};             // which no product below 1 changes
    NetBuilder b(DataType::f16);
    const Tensor result = deconv(b, b.input(x.shape), o, weights, bias);
    b.output(result);

    Plain truth(b.shape(result));
    truth.fill([&](int, int c, int, int) { return bias[size_t(c)]; });
    for (int place = 0; place < 4 * 11; ++place)
        for (int i = 0; i < 3; ++i)
            for (int tap = 0; tap < 25; ++tap) {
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
    EXPECT_EQ(out, Bytes(4, 4));

    a.scratch = nullptr, a.in_zero_point = 3, a.out_zero_point = 10, a.multiplier = 256, a.shift = 8;
    a.out_c = 3, a.out_h = a.out_w = a.out_chan_stride = 1;
    EXPECT_EQ(deconv_generic_u8(&a, {1, 1, 1, 1, 1, 1}, 1), 0);
    EXPECT_EQ(out, Bytes({15, 0, 255, 4}));
}

TEST(Deconvolution, RefusesDamagedLayers) {
    void (*const damages[])(ExactLayer&) = {
        [](ExactLayer& l) { l.layer<DeconvolutionLayer>().group = 4; },
        [](ExactLayer& l) { l.layer<DeconvolutionLayer>().shift = 64; },
        [](ExactLayer& l) { l.layer<DeconvolutionLayer>().shift = -1; },
        [](ExactLayer& l) { l.weight_tensor().type = DataType::i32; },
    };
    for (const auto damage : damages) {
        ExactLayer l = spread(DataType::u8, {1, 6, 2, 3}, 4, {.kernel = 2, .stride = 2});
        damage(l);
        EXPECT_EQ(l.status(), tarn_bad_argument);
    }
}

TEST(Deconvolution, CropsStayWithinTheirSource) {
    const Bytes whole = {1, 2, 3, 4, 5, 6, 7, 8, 9};
    Bytes out(4);
    const auto crop = [&](int height, int width, CropEdges e) {
        const DeconvCropArgsU8 args = {whole.data(), 1, 3, 3, 3, 9, out.data(), 1, height, width, 2, 4, e};
        return deconv_crop_u8(&args);
    };
    EXPECT_EQ(crop(2, 3, {1, 1, 0, 0, 0, 0, 0, 0}), 2);
    EXPECT_EQ(crop(2, 2, {2, 1, 0, 0, 0, 0, 1, 0}), 2);
    EXPECT_EQ(crop(2, 2, {-1, 1, 2, 0, 0, 0, 0, 0}), 2);
    EXPECT_EQ(out, Bytes(4));
    EXPECT_EQ(crop(2, 2, {1, 0, 1, 1, 0, 0, 1, 0}), 0);
    EXPECT_EQ(out, Bytes({4, 5, 7, 8}));

    const Half halves[8] = {Half(1.f), Half(2.f), {}, {}, Half(3.f), Half(4.f)};
    Half corner;
    EXPECT_EQ(deconv_crop_f16(halves, 1, 2, 2, 8, &corner, 1, 1, 1, 4, 1, 1, 0, 0, 0, 0, 0, 0), 0);
    EXPECT_EQ(float(corner), 4);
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
