// The convolution under all convolution kernels, and under deconvolution.
//
// It is a matrix product whose second operand isn't laid out as a matrix: a table says how far from an output's place
// each of its samples lies. Window, stride and dilation are therefore data. The input is first copied, a region at a
// time, with its border, and with rows and columns sorted by their phase of the stride, so that neighbouring outputs
// always read neighbouring samples.
//
//     Convolution<float> c = {.in = ..., .rows = axis(in_h, out_h, kernel_h, stride_h, dilation_h, pad_top), ...};
//     std::byte* staging = ...;                       // staging_bytes(c) of them, aligned to 16
//     convolve(c, staging);
//
// Each output is summed in one order on every processor: bias, then input channels ascending, in each of them the
// window row by row, with one fused multiplication and addition for each sample.
#pragma once
#include <cstddef>

#include "ops/frame/border.h"

namespace ops {
// Output i along an axis reads, for tap j of the window, input sample origin + i · stride + j · spacing. Samples outside
// the input belong to the border.
struct Axis {
    int in, out, taps, stride, spacing, origin;
};

template <class T> struct Convolution {
    const T* in;
    int in_channels;
    ptrdiff_t in_plane;               // samples from channel to channel; rows are dense
    T* out;
    int out_channels;
    ptrdiff_t out_plane, out_row;
    int out_step = 1;                 // samples from output to output in a row
    const T* weights;                 // output channel, input channel, window row, window column
    const T* bias;                    // one for each output channel; null: zeros
    Axis rows, columns;
    BorderMode border = BorderMode::constant;
    T border_value = 0;
    bool depthwise = false;           // channel i of the output sees channel i of the input alone
};

inline Axis axis(int in, int out, int window, int stride, int dilation, int pad) {
    return {in, out, window, out > 1 ? stride : 1, dilation, -pad};       // a single output makes no stride
}

// Enough for this convolution, and for every one that differs in fewer outputs or other pads.
template <class T> size_t staging_bytes(const Convolution<T>& c);
template <class T> void convolve(const Convolution<T>& c, void* staging);
}
