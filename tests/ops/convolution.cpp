#include "ops/convolution/kernels.h"

#include "engine/net_block.h"
#include "ops/convolution/deconvolution.h"
#include "platform/memory.h"
#include "plain.h"
#include "open_net.h"

namespace {
struct Case {
    int channels, out_channels, height, width;
    ConvOptions options;
};

void expect_plain(const Case& c, int items = 1) {
    const ConvOptions& o = c.options;
    const std::vector<float> w = whole_numbers(size_t(c.out_channels * c.channels / o.groups * o.kernel.h * o.kernel.w), 1);
    const std::vector<float> bias = whole_numbers(size_t(c.out_channels), 2);
    Plain x({items, c.channels, c.height, c.width});
    x.data = whole_numbers(x.data.size(), 3);
    NetBuilder b;
    const auto y = conv(b, b.input(x.shape), o, w, bias);
    b.output(y);
    OpenNet opened(b.finish(Backend::cpu));
    EXPECT_EQ(opened.run({x.data}), plain_conv(x, b.shape(y), o, w, bias).data)
        << c.channels << " to " << c.out_channels << " channels, " << c.height << " x " << c.width << ", window "
        << o.kernel.h << " x " << o.kernel.w << ", stride " << o.stride.h << " x " << o.stride.w << ", dilation "
        << o.dilation.h << " x " << o.dilation.w << ", groups " << o.groups;
    EXPECT_EQ(opened.status, 0);
}
}

TEST(Convolution, EveryKernelAgreesWithThePlainSum) {
    for (const ConvKernel& kernel : conv_kernels) {
        const ConvWindow& w = kernel.window;
        for (const int width : {1, 5, 13, 33}) {
            const int reach_h = (w.kernel_h - 1) * w.dilation_h, reach_w = (w.kernel_w - 1) * w.dilation_w;
            ASSERT_EQ(find_conv_kernel(kernel.depthwise, w, width, width) != nullptr, kernel.takes(width, width))
                << kernel.name;
            ConvOptions o = {.kernel = {w.kernel_h, w.kernel_w},
                             .stride = {w.stride_h, w.stride_w},
                             .dilation = {w.dilation_h, w.dilation_w},
                             .pad = {reach_h / 2, reach_w / 2, reach_h - reach_h / 2, reach_w - reach_w / 2},
                             .groups = kernel.depthwise ? 5 : 1};
            expect_plain({5, kernel.depthwise ? 5 : 9, 7, width, o});
        }
    }
}

TEST(Convolution, OddShapesAgreeWithThePlainSum) {
    const Case cases[] = {
        {8, 8, 9, 11, {.kernel = 3, .pad = 1, .groups = 2}},
        {6, 12, 9, 11, {.kernel = 3, .pad = 1, .groups = 6}},                             // two outputs for each input
        {4, 4, 17, 17, {.kernel = 9, .stride = 2, .pad = 4}},
        {3, 3, 9, 9, {.kernel = 9, .groups = 3}},                                         // as large as the input
        {3, 5, 12, 8, {.kernel = {12, 8}}},
        {3, 5, 9, 14, {.kernel = {4, 3}, .stride = {1, 3}, .dilation = {2, 1}, .pad = {0, 2, 3, 1}}},
        {3, 4, 9, 14, {.kernel = 3, .stride = 2, .dilation = 2, .pad = 2}},
        {3, 4, 10, 10, {.kernel = 3, .stride = {3, 2}, .dilation = {2, 3}, .pad = 3}},
        {5, 5, 6, 100, {.kernel = 4, .pad = {1, 1, 2, 2}, .groups = 5}},
        {3, 4, 6, 7, {.kernel = 5, .pad = 2, .border = BorderMode::reflect}},
        {3, 4, 6, 7, {.kernel = 5, .pad = 2, .border = BorderMode::symmetric}},
        {3, 4, 2, 3, {.kernel = 3, .pad = {1, 3, 2, 4}, .border = BorderMode::replicate}},
        {3, 4, 6, 7, {.kernel = 3, .pad = 1, .border_value = 2}},
        {3, 4, 11, 38, {.kernel = 5, .stride = 2, .pad = 2, .border = BorderMode::symmetric}},
        {4, 4, 9, 45, {.kernel = 3, .stride = 2, .pad = {1, 2, 0, 3}, .border = BorderMode::reflect, .groups = 4}},
        {2, 2, 300, 301, {.kernel = 3, .stride = 2, .pad = 1, .border_value = 2, .groups = 2}},
        {3, 4, 9, 9, {.kernel = 3, .stride = 1 << 30, .pad = 1}},                         // there is no second output
        {70, 6, 90, 120, {.kernel = 3, .pad = 1}},                                        // more than one region
        {600, 5, 1, 1300, {.kernel = 1}},
    };
    for (const Case& c : cases) expect_plain(c, 2);
}

TEST(Convolution, KernelsServeCallersOfTheirOwn) {
    // Without scratch, and with a border that repeats the edge.
    const std::vector<float> x = {1, 2, 3, 4, 5, 6, 7, 8, 9}, ones(9, 1), bias = {0.5f};
    std::vector<float> y(12, -1);
    TarnConvKernelArgs args = {};
    args.src = x.data(), args.weights = ones.data(), args.dst = y.data(), args.bias = bias.data();
    args.in_c = args.out_c = args.bias_flag = 1;
    args.in_h = args.in_w = args.out_h = args.out_w = 3;
    args.pad_top = args.pad_left = args.pad_bottom = args.pad_right = 1;
    args.border_mode = BorderMode::replicate;
    EXPECT_EQ(tarn_conv_generic_fp32(&args, {3, 3, 1, 1, 1, 1}), 0);
    EXPECT_EQ(y, (std::vector<float>{21.5f, 27.5f, 33.5f, 39.5f, 45.5f, 51.5f, 57.5f, 63.5f, 69.5f, -1, -1, -1}));
    host::fail_allocation(1);
    EXPECT_EQ(tarn_conv_generic_fp32(&args, {3, 3, 1, 1, 1, 1}), tarn_no_room);
    args.out_w = 4;
    EXPECT_EQ(tarn_conv_generic_fp32(&args, {3, 3, 1, 1, 1, 1}), tarn_bad_argument);

    float whole;
    EXPECT_EQ(tarn_conv_dw_global_fp32(x.data(), 1, 3, 3, &whole, 3, 3, ones.data(), bias.data()), 0);
    EXPECT_EQ(whole, 45.5f);
    EXPECT_EQ(tarn_conv_dw_global_fp32(x.data(), 1, 3, 3, &whole, 3, 2, ones.data(), bias.data()), tarn_bad_argument);

    // One sample spreads over the window as it is stored; what it doesn't reach keeps the bias.
    std::vector<float> spread(16, -1);
    TarnDeconvKernelArgs deconv = {};
    deconv.src = ones.data(), deconv.weights = x.data(), deconv.dst = spread.data(), deconv.bias = bias.data();
    deconv.in_c = deconv.in_h = deconv.in_w = deconv.out_c = deconv.bias_flag = 1;
    deconv.out_h = deconv.out_w = 4;
    EXPECT_EQ(deconv_generic_f32(&deconv, {3, 3, 1, 1, 1, 1}, 1), 0);
    EXPECT_EQ(spread, (std::vector<float>{1.5f, 2.5f, 3.5f, 0.5f, 4.5f, 5.5f, 6.5f, 0.5f, 7.5f, 8.5f, 9.5f, 0.5f, 0.5f,
                                          0.5f, 0.5f, 0.5f}));
    EXPECT_EQ(deconv_generic_f32(&deconv, {3, 3, 1, 1, 1, 1}, 2), tarn_bad_argument);
}
