// The windows that the direct convolution has a kernel for.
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

template <class T> struct ConvKernel {
    const char* name;                              // behind that of its family, such as tarn_conv_dw_fp32_
    bool depthwise;
    ConvWindow window;

    void run(const ConvKernelArgs<T>* args) const;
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
