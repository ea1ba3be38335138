// The convolution's kernels by name, and the table that picks one for a layer.
//
//     const TarnConvKernelArgs args = {...};
//     const ConvKernel* kernel = find_conv_kernel(depthwise, window, in_w, out_w);      // null: none has this shape
//     if (kernel) kernel->run(&args);
//     else status = tarn_conv_generic_fp32(&args, window);
//
// All of them are convolve() with other numbers.
#pragma once
#include "ops/convolution/convolve.h"

namespace ops {
// Heights come before widths. Rows of planes are dense.
struct TarnConvKernelArgs {
    const float* src;
    int32_t in_c, in_h, in_w, in_chan_stride;      // of the group
    float* dst;
    int32_t out_c, out_h, out_w, out_chan_stride;
    const float* weights;                          // output channel, input channel, window row, window column
    const float* bias;
    int32_t bias_flag;                             // the bias counts only when this is 1
    // A border around the input; none of it for one that has been padded already.
    int32_t pad_top, pad_left, pad_bottom, pad_right;
    BorderMode border_mode;
    float border_value;
    void* staging;                                 // conv_staging_bytes() of them, aligned to 16
};

struct ConvWindow {
    int32_t kernel_h, kernel_w, stride_h, stride_w, dilation_h, dilation_w;
    bool operator==(const ConvWindow&) const = default;
};

// Kernel height and width, then stride, then dilation.
#define TARN_CONV_DEPTHWISE_KERNELS(X) \
    X(dw_fp32, 2, 2, 1, 1, 1, 1) X(dw_fp32, 3, 3, 1, 1, 1, 1) X(dw_fp32, 3, 3, 1, 1, 2, 2) X(dw_fp32, 3, 3, 1, 1, 4, 4) \
    X(dw_fp32, 3, 3, 2, 2, 1, 1) X(dw_fp32, 3, 3, 3, 3, 1, 1) X(dw_fp32, 5, 5, 1, 1, 1, 1) X(dw_fp32, 5, 5, 2, 2, 1, 1) \
    X(dw_fp32, 7, 6, 1, 1, 1, 1) X(dw_fp32, 7, 7, 1, 1, 1, 1) X(dw_fp32, 7, 7, 2, 2, 1, 1)
#define TARN_CONV_REGULAR_KERNELS(X) \
    X(fp32, 1, 1, 1, 1, 1, 1) X(fp32, 1, 1, 2, 2, 1, 1) X(fp32, 1, 3, 1, 1, 1, 1) X(fp32, 1, 5, 1, 1, 1, 1) \
    X(fp32, 1, 7, 1, 1, 1, 1) X(fp32, 2, 2, 1, 1, 1, 1) X(fp32, 2, 2, 2, 2, 1, 1) X(fp32, 3, 1, 1, 1, 1, 1) \
    X(fp32, 3, 3, 1, 1, 1, 1) X(fp32, 3, 3, 1, 1, 2, 2) X(fp32, 3, 3, 1, 1, 4, 4) X(fp32, 3, 3, 1, 1, 8, 8) \
    X(fp32, 3, 3, 1, 1, 16, 16) X(fp32, 3, 3, 2, 2, 1, 1) X(fp32, 4, 4, 2, 2, 1, 1) X(fp32, 4, 4, 4, 4, 1, 1) \
    X(fp32, 5, 1, 1, 1, 1, 1) X(fp32, 5, 1, 1, 1, 2, 1) X(fp32, 5, 1, 1, 1, 4, 1) X(fp32, 5, 1, 1, 1, 6, 1) \
    X(fp32, 5, 5, 1, 1, 1, 1) X(fp32, 5, 5, 2, 2, 1, 1) X(fp32, 5, 5, 3, 3, 1, 1) X(fp32, 7, 1, 1, 1, 1, 1) \
    X(fp32, 7, 7, 1, 1, 1, 1) X(fp32, 7, 7, 2, 2, 1, 1) X(fp32, 7, 7, 3, 3, 1, 1) X(fp32, 9, 9, 1, 1, 1, 1)

#define TARN_CONV_NAME(type, kh, kw, sh, sw, dh, dw) tarn_conv_##type##_k##kh##x##kw##_s##sh##x##sw##_d##dh##x##dw
#define TARN_CONV_DECLARE(...) void TARN_CONV_NAME(__VA_ARGS__)(const TarnConvKernelArgs* args);
TARN_CONV_DEPTHWISE_KERNELS(TARN_CONV_DECLARE)
TARN_CONV_REGULAR_KERNELS(TARN_CONV_DECLARE)
#undef TARN_CONV_DECLARE

struct ConvKernel {
    const char* name;
    bool depthwise;
    ConvWindow window;
    void (*run)(const TarnConvKernelArgs*);
    // The tall, dilated ones take signals: planes of one column.
    bool takes(int32_t in_w, int32_t out_w) const {
        return window.kernel_w > 1 || window.dilation_h == 1 || (in_w == 1 && out_w == 1);
    }
};
extern const ConvKernel conv_kernels[39];
const ConvKernel* find_conv_kernel(bool depthwise, const ConvWindow& window, int32_t in_w, int32_t out_w);

size_t conv_staging_bytes(const TarnConvKernelArgs& args, const ConvWindow& window, bool depthwise);

// Any window. Without staging it takes its own: no room when there is none. A bad argument: pads below 0, or an output
// that isn't what window and input give.
int tarn_conv_generic_fp32(const TarnConvKernelArgs* args, const ConvWindow& window, bool depthwise = false);

// A window of the input's own size, channel by channel: one result for each.
int tarn_conv_dw_global_fp32(const float* src, int channels, int height, int width, float* dst, int kernel_h, int kernel_w,
                             const float* weights, const float* bias);
}
