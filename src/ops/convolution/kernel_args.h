// What the kernels of the convolution, direct and packed, are told about one group of one item.
#pragma once
#include "ops/convolution/convolve.h"

namespace ops {
// Heights come before widths.
struct ConvWindow {
    int32_t kernel_h, kernel_w, stride_h, stride_w, dilation_h, dilation_w;
    bool operator==(const ConvWindow&) const = default;
};

// Elements that the CPU rounds a row up to.
template <class T> constexpr int row_alignment = is_byte<T> ? 8 : std::is_same_v<T, Half> ? 4 : 1;
template <class T> constexpr int32_t usual_pitch(int32_t width) {
    return (width + row_alignment<T> - 1) / row_alignment<T> * row_alignment<T>;
}

// All steps count elements.
template <class T> struct ConvPlanes {
    const T* src;
    int32_t in_c, in_h, in_w, in_chan_stride;      // of the group
    T* dst;
    int32_t out_c, out_h, out_w, out_chan_stride;
    int32_t in_row_pitch, out_row_pitch;           // 0: the usual pitch
    const T* weights;                              // output channel, input channel, row, column; or packed
    const BiasOf<T>* bias;
    int32_t bias_flag;                             // the bias counts only when this is 1
    // A border around the input; none of it for one that has been padded already.
    int32_t pad_top, pad_left, pad_bottom, pad_right;
    BorderMode border_mode;
    T border_value;
    Requantisation requantisation;                 // of bytes
    const SortedWeights* sorted = nullptr;         // likewise

    int32_t in_pitch() const { return in_row_pitch ? in_row_pitch : usual_pitch<T>(in_w); }
    int32_t out_pitch() const { return out_row_pitch ? out_row_pitch : usual_pitch<T>(out_w); }

    Convolution<T> convolution(const ConvWindow& w, bool depthwise) const {
        return {.in = src, .in_channels = in_c, .in_plane = in_chan_stride, .in_row = in_pitch(),
                .out = dst, .out_channels = out_c, .out_plane = out_chan_stride, .out_row = out_pitch(),
                .weights = weights, .sorted = sorted, .bias = bias_flag == 1 ? bias : nullptr,
                .rows = axis(in_h, out_h, w.kernel_h, w.stride_h, w.dilation_h, pad_top),
                .columns = axis(in_w, out_w, w.kernel_w, w.stride_w, w.dilation_w, pad_left),
                .border = border_mode, .border_value = border_value, .depthwise = depthwise,
                .requantisation = requantisation};
    }
};
}
