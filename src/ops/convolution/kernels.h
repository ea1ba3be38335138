// The direct convolution's kernels by name, and the table that picks one for a layer.
//
//     const ConvKernelArgs<Half> args = {...};
//     const auto* kernel = find_conv_kernel<Half>(depthwise, window, in_w, out_w);      // null: none has this shape
//     if (kernel) kernel->run(&args);
//     else status = tarn_conv_generic_fp16(&args, window);
//
// All of them are convolve() with other numbers.
#pragma once
#include "ops/convolution/kernel_args.h"

namespace ops {
template <class T> struct ConvKernelArgs : ConvPlanes<T> {
    void* staging;                                 // conv_staging_bytes() of them
};
using TarnConvKernelArgs = ConvKernelArgs<float>;
using TarnDirectConvArgs = ConvKernelArgs<Half>;
using TarnConvKernelArgsInt8 = ConvKernelArgs<uint8_t>;

// What the beginning of a kernel's name says.
template <class T, bool is_depthwise> struct ConvFamily {
    using Data = T;
    static constexpr bool depthwise = is_depthwise;
};
using tarn_conv_dw_fp32 = ConvFamily<float, true>;
using tarn_conv_fp32 = ConvFamily<float, false>;
using conv_depthwise_fp16 = ConvFamily<Half, true>;
using conv_fp16 = ConvFamily<Half, false>;
using tarn_conv_dw_int8 = ConvFamily<uint8_t, true>;
using tarn_conv_int8 = ConvFamily<uint8_t, false>;

// The kernels of a family f: height and width of the window, then stride, then dilation. First those of all types.
#define TARN_CONV_COMMON_DEPTHWISE(X, f) \
    X(f, 2, 2, 1, 1, 1, 1) X(f, 3, 3, 1, 1, 2, 2) X(f, 5, 5, 1, 1, 1, 1) X(f, 5, 5, 2, 2, 1, 1) X(f, 7, 7, 1, 1, 1, 1)
#define TARN_CONV_COMMON_REGULAR(X, f) \
    X(f, 1, 1, 1, 1, 1, 1) X(f, 1, 1, 2, 2, 1, 1) X(f, 1, 3, 1, 1, 1, 1) X(f, 1, 5, 1, 1, 1, 1) \
    X(f, 2, 2, 1, 1, 1, 1) X(f, 2, 2, 2, 2, 1, 1) X(f, 3, 3, 1, 1, 1, 1) X(f, 3, 3, 1, 1, 2, 2) \
    X(f, 3, 3, 1, 1, 4, 4) X(f, 3, 3, 1, 1, 8, 8) X(f, 3, 3, 1, 1, 16, 16) X(f, 3, 3, 2, 2, 1, 1) \
    X(f, 4, 4, 4, 4, 1, 1) X(f, 5, 1, 1, 1, 1, 1) X(f, 5, 5, 1, 1, 1, 1) X(f, 5, 5, 2, 2, 1, 1) \
    X(f, 7, 1, 1, 1, 1, 1) X(f, 7, 7, 1, 1, 1, 1) X(f, 7, 7, 2, 2, 1, 1) X(f, 7, 7, 3, 3, 1, 1) \
    X(f, 9, 9, 1, 1, 1, 1)
#define TARN_CONV_DEPTHWISE_BUT_FP16(X, f) \
    X(f, 3, 3, 1, 1, 1, 1) X(f, 3, 3, 1, 1, 4, 4) X(f, 3, 3, 2, 2, 1, 1) X(f, 7, 6, 1, 1, 1, 1) X(f, 7, 7, 2, 2, 1, 1)
#define TARN_CONV_DEPTHWISE_BUT_INT8(X, f) X(f, 3, 3, 3, 3, 1, 1)
#define TARN_CONV_REGULAR_BUT_FP16(X, f) X(f, 1, 7, 1, 1, 1, 1) X(f, 3, 1, 1, 1, 1, 1)
#define TARN_CONV_REGULAR_BUT_INT8(X, f) X(f, 4, 4, 2, 2, 1, 1) X(f, 5, 5, 3, 3, 1, 1)
#define TARN_CONV_SIGNALS(X, f) X(f, 5, 1, 1, 1, 2, 1) X(f, 5, 1, 1, 1, 4, 1) X(f, 5, 1, 1, 1, 6, 1)

#define TARN_CONV_FP32_KERNELS(X) \
    TARN_CONV_COMMON_DEPTHWISE(X, tarn_conv_dw_fp32) TARN_CONV_DEPTHWISE_BUT_FP16(X, tarn_conv_dw_fp32) \
    TARN_CONV_DEPTHWISE_BUT_INT8(X, tarn_conv_dw_fp32) TARN_CONV_COMMON_REGULAR(X, tarn_conv_fp32) \
    TARN_CONV_REGULAR_BUT_FP16(X, tarn_conv_fp32) TARN_CONV_REGULAR_BUT_INT8(X, tarn_conv_fp32) \
    TARN_CONV_SIGNALS(X, tarn_conv_fp32)
#define TARN_CONV_FP16_KERNELS(X) \
    TARN_CONV_COMMON_DEPTHWISE(X, conv_depthwise_fp16) TARN_CONV_DEPTHWISE_BUT_INT8(X, conv_depthwise_fp16) \
    TARN_CONV_COMMON_REGULAR(X, conv_fp16) TARN_CONV_REGULAR_BUT_INT8(X, conv_fp16)
#define TARN_CONV_INT8_KERNELS(X) \
    TARN_CONV_COMMON_DEPTHWISE(X, tarn_conv_dw_int8) TARN_CONV_DEPTHWISE_BUT_FP16(X, tarn_conv_dw_int8) \
    TARN_CONV_COMMON_REGULAR(X, tarn_conv_int8) TARN_CONV_REGULAR_BUT_FP16(X, tarn_conv_int8)

// Such as tarn_conv_dw_fp32_k3x3_s1x1_d2x2.
#define TARN_CONV_NAME(f, kh, kw, sh, sw, dh, dw) f##_k##kh##x##kw##_s##sh##x##sw##_d##dh##x##dw
#define TARN_CONV_DECLARE(f, ...) void TARN_CONV_NAME(f, __VA_ARGS__)(const ConvKernelArgs<f::Data>* args);
TARN_CONV_FP32_KERNELS(TARN_CONV_DECLARE)
TARN_CONV_FP16_KERNELS(TARN_CONV_DECLARE)
TARN_CONV_INT8_KERNELS(TARN_CONV_DECLARE)
#undef TARN_CONV_DECLARE

template <class T> struct ConvKernel {
    const char* name;
    bool depthwise;
    ConvWindow window;
    void (*run)(const ConvKernelArgs<T>*);
    // The tall, dilated ones take signals: planes of one column.
    bool takes(int32_t in_w, int32_t out_w) const {
        return window.kernel_w > 1 || window.dilation_h == 1 || (in_w == 1 && out_w == 1);
    }
};
template <class T> std::span<const ConvKernel<T>> conv_kernels();
template <class T>
const ConvKernel<T>* find_conv_kernel(bool depthwise, const ConvWindow& window, int32_t in_w, int32_t out_w) {
    for (const ConvKernel<T>& kernel : conv_kernels<T>())
        if (kernel.depthwise == depthwise && kernel.window == window && kernel.takes(in_w, out_w)) return &kernel;
    return nullptr;
}

// Enough for a kernel of the table, and for the generic one.
template <class T> size_t conv_staging_bytes(const ConvPlanes<T>& args, const ConvWindow& window, bool depthwise);

// Any window; halves are summed in mixed steps. Without staging it takes its own: no room when there is none. A bad
// argument: pads below 0, or an output that isn't what window and input give.
template <class T> int tarn_conv_generic(const ConvKernelArgs<T>* args, const ConvWindow& window, bool depthwise);
inline int tarn_conv_generic_fp32(const TarnConvKernelArgs* args, const ConvWindow& window, bool depthwise = false) {
    return tarn_conv_generic(args, window, depthwise);
}
inline int tarn_conv_generic_fp16(const TarnDirectConvArgs* args, const ConvWindow& window, bool depthwise = false) {
    return tarn_conv_generic(args, window, depthwise);
}

// A window of the input's own size, channel by channel: one result for each.
int tarn_conv_dw_global_fp32(const float* src, int channels, int height, int width, float* dst, int kernel_h,
                             int kernel_w, const float* weights, const float* bias);
}
