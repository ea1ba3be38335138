#include "ops/convolution/kernels.h"

#include <algorithm>

#include "engine/net_block.h"
#include "ops/frame/scratch.h"

namespace ops {
namespace {
Convolution<float> convolution(const TarnConvKernelArgs& a, const ConvWindow& w, bool depthwise) {
    Convolution<float> c = {
        .in = a.src, .in_channels = a.in_c, .in_plane = a.in_chan_stride,
        .out = a.dst, .out_channels = a.out_c, .out_plane = a.out_chan_stride, .out_row = a.out_w,
        .weights = a.weights, .bias = a.bias_flag == 1 ? a.bias : nullptr,
        .rows = axis(a.in_h, a.out_h, w.kernel_h, w.stride_h, w.dilation_h, a.pad_top),
        .columns = axis(a.in_w, a.out_w, w.kernel_w, w.stride_w, w.dilation_w, a.pad_left),
        .border = a.border_mode, .border_value = a.border_value, .depthwise = depthwise};
    // A window of one sample sees no rows: the plane is one long row, without an end every few vectors.
    if (w == ConvWindow{1, 1, 1, 1, 1, 1} && a.in_h == a.out_h && a.in_w == a.out_w) {
        c.columns.in = c.columns.out = a.in_h * a.in_w;
        c.rows.in = c.rows.out = 1;
    }
    return c;
}

void run(const TarnConvKernelArgs* args, const ConvWindow& window, bool depthwise) {
    convolve(convolution(*args, window, depthwise), args->staging);
}
}

#define DEFINE(depthwise, type, kh, kw, sh, sw, dh, dw)                                                                  \
    void TARN_CONV_NAME(type, kh, kw, sh, sw, dh, dw)(const TarnConvKernelArgs* args) {                                  \
        run(args, {kh, kw, sh, sw, dh, dw}, depthwise);                                                                  \
    }
#define DEFINE_DEPTHWISE(...) DEFINE(true, __VA_ARGS__)
#define DEFINE_REGULAR(...) DEFINE(false, __VA_ARGS__)
TARN_CONV_DEPTHWISE_KERNELS(DEFINE_DEPTHWISE)
TARN_CONV_REGULAR_KERNELS(DEFINE_REGULAR)

#define TEXT_OF(x) #x
#define TEXT(x) TEXT_OF(x)
#define ROW(depthwise, type, ...)                                                                                        \
    {TEXT(TARN_CONV_NAME(type, __VA_ARGS__)), depthwise, {__VA_ARGS__}, TARN_CONV_NAME(type, __VA_ARGS__)},
#define DEPTHWISE_ROW(...) ROW(true, __VA_ARGS__)
#define REGULAR_ROW(...) ROW(false, __VA_ARGS__)
const ConvKernel conv_kernels[39] = {TARN_CONV_DEPTHWISE_KERNELS(DEPTHWISE_ROW) TARN_CONV_REGULAR_KERNELS(REGULAR_ROW)};

const ConvKernel* find_conv_kernel(bool depthwise, const ConvWindow& window, int32_t in_w, int32_t out_w) {
    const auto found = std::find_if(std::begin(conv_kernels), std::end(conv_kernels), [&](const ConvKernel& k) {
        return k.depthwise == depthwise && k.window == window && k.takes(in_w, out_w);
    });
    return found == std::end(conv_kernels) ? nullptr : found;
}

size_t conv_staging_bytes(const TarnConvKernelArgs& args, const ConvWindow& window, bool depthwise) {
    return staging_bytes(convolution(args, window, depthwise));
}

int tarn_conv_generic_fp32(const TarnConvKernelArgs* args, const ConvWindow& w, bool depthwise) {
    if (std::min({args->pad_top, args->pad_left, args->pad_bottom, args->pad_right}) < 0) return tarn_bad_argument;
    if (args->border_mode > BorderMode::replicate || w.stride_h < 1 || w.stride_w < 1) return tarn_bad_argument;
    const int height = args->in_h + args->pad_top + args->pad_bottom - (w.kernel_h - 1) * w.dilation_h - 1;
    const int width = args->in_w + args->pad_left + args->pad_right - (w.kernel_w - 1) * w.dilation_w - 1;
    if (height < 0 || width < 0 || args->out_h != height / w.stride_h + 1 || args->out_w != width / w.stride_w + 1)
        return tarn_bad_argument;
    if (args->staging) {
        run(args, w, depthwise);
        return tarn_ok;
    }
    TarnConvKernelArgs own = *args;
    own.staging = tarn_aligned_malloc(conv_staging_bytes(*args, w, depthwise));
    if (!own.staging) return tarn_no_room;
    run(&own, w, depthwise);
    tarn_aligned_free(own.staging);
    return tarn_ok;
}

int tarn_conv_dw_global_fp32(const float* src, int channels, int height, int width, float* dst, int kernel_h, int kernel_w,
                             const float* weights, const float* bias) {
    if (kernel_h != height || kernel_w != width) return tarn_bad_argument;
    for (int c = 0; c < channels; ++c) {
        float sum = bias ? bias[c] : 0;
        for (int i = 0; i < height * width; ++i) sum = __builtin_fmaf(*src++, *weights++, sum);
        dst[c] = sum;
    }
    return tarn_ok;
}
}
