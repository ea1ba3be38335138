// The kernels of deconvolution: every input sample spreads over a window of the output.
//
//     deconv_k3s2_f32(&args);                               // a square window of 3, stride 2
//     int status = deconv_generic_f32(&args, window, groups);
//
// Seen from the output it is a convolution. Outputs that lie a stride apart see the same part of the window, so there
// is one convolution for each phase of the stride. Halves are rounded after each product, and need
// has_half_arithmetic(). Bytes lose both zero points before they are multiplied.
#pragma once
#include "ops/convolution/kernel_args.h"

namespace ops {
// One group of one item. All steps count elements.
template <class T> struct DeconvKernelArgs {
    const T* src;
    int32_t in_c, in_h, in_w, in_chan_stride;
    T* dst;
    int32_t out_c, out_h, out_w, out_chan_stride;      // what the input doesn't reach keeps the bias
    int32_t in_row_pitch, out_row_pitch;               // 0: the usual pitch
    const T* weights;                                  // output channel, input channel, window row, window column
    const BiasOf<T>* bias;
    int32_t bias_flag;                                 // the bias counts only when this is 1
    int32_t crop_top, crop_left;                       // where the output begins in the whole result
    int32_t weight_row, weight_channel;                // from output to output and from input to input; 0: dense
    bool depthwise;                                    // the channels are groups of one
    uint8_t weight_zero_point, in_zero_point, out_zero_point;         // of bytes, like
    int32_t multiplier, shift;                         // 0 … 63
    void* scratch;                                     // deconv_scratch_bytes() of them
};
using TarnDeconvKernelArgs = DeconvKernelArgs<float>;
using TarnDeconvKernelArgsU8 = DeconvKernelArgs<uint8_t>;

// Enough also for smaller planes and other crops.
template <class T> size_t deconv_scratch_bytes(const DeconvKernelArgs<T>& args, const ConvWindow& window);

// Window and stride, then the type as the name says it; such as deconv_k3s2_f16.
#define DECONV_COMMON_KERNELS(X, ...) \
    X(2, 2, __VA_ARGS__) X(3, 1, __VA_ARGS__) X(3, 2, __VA_ARGS__) \
    X(4, 1, __VA_ARGS__) X(4, 2, __VA_ARGS__) X(4, 4, __VA_ARGS__)
#define DECONV_F32_KERNELS(X) DECONV_COMMON_KERNELS(X, f32, float) X(8, 8, f32, float)
#define DECONV_F16_KERNELS(X) DECONV_COMMON_KERNELS(X, f16, Half) X(8, 8, f16, Half)
#define DECONV_U8_KERNELS(X) DECONV_COMMON_KERNELS(X, u8, uint8_t)
#define DECONV_DECLARE(kernel, stride, type, T) void deconv_k##kernel##s##stride##_##type(const DeconvKernelArgs<T>*);
DECONV_F32_KERNELS(DECONV_DECLARE)
DECONV_F16_KERNELS(DECONV_DECLARE)
DECONV_U8_KERNELS(DECONV_DECLARE)
#undef DECONV_DECLARE

// Any window, and all groups of an item. A bad argument: channels that the groups don't divide. No room: it was given
// no scratch and found none. Halves are summed in mixed steps: by input row, input column, and last by channel.
int deconv_generic_f32(const TarnDeconvKernelArgs* args, const ConvWindow& window, int groups);
int deconv_generic_f16(const DeconvKernelArgs<Half>* args, const ConvWindow& window, int groups);
int deconv_generic_u8(const TarnDeconvKernelArgsU8* args, const ConvWindow& window, int groups);

// Likewise, but with the named kernel where the window has one.
template <class T> int deconvolve(const DeconvKernelArgs<T>& item, const ConvWindow& window, int groups);
template <class T>
size_t deconvolve_scratch_bytes(const DeconvKernelArgs<T>& item, const ConvWindow& window, int groups);
}
