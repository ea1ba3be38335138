// The convolution under all convolution kernels, and under deconvolution: of floats, halves or bytes.
//
// It is a matrix product whose second operand isn't laid out as a matrix: a table says how far from an output's place
// each of its samples lies. Window, stride and dilation are therefore data. The input is first copied, a region at a
// time (staging.h); tiles of outputs are then summed in registers (tile.h).
//
//     Convolution<float> c = {.in = ..., .rows = axis(in_h, out_h, kernel_h, stride_h, dilation_h, pad_top), ...};
//     std::byte* staging = ...;                       // staging_bytes(c) of them
//     convolve(c, staging);
//
// Each output is summed in one order on every processor. Unless another is named: bias, then input channels ascending,
// in each of them the window row by row, with one fused multiplication and addition for each sample. Halves are rounded
// to half after each; they need has_half_arithmetic(). Bytes are summed as x · (w − its zero point), modulo 2³².
//
// A volume is worked out slice by slice: each pair of an input channel and a tap along the depth counts as a channel.
#pragma once
#include <cstddef>
#include <limits>
#include <type_traits>

#include "ops/convolution/weight_blocks.h"
#include "ops/frame/act.h"
#include "ops/frame/border_mode.h"
#include "ops/frame/view.h"

namespace ops {
// Output i along an axis reads, for tap j of the window, input sample origin + i · stride + j · spacing. Samples
// outside the input belong to the border.
struct Axis {
    int in, out, taps, stride, spacing, origin;
};

inline Axis axis(int in, int out, int window, int stride, int dilation, int pad) {
    return {in, out, window, out > 1 ? stride : 1, dilation, -pad};       // a single output makes no stride
}

template <class T> using BiasOf = std::conditional_t<is_byte<T>, int32_t, T>;

// Of floats and halves. Both ReLUs turn −0 into +0; every kind keeps a NaN.
template <class T> struct Activation {
    Act kind = Act::none;
    float ceiling = std::numeric_limits<float>::infinity();       // of both ReLUs
    const T* slopes = nullptr;                                    // one for each output channel; null: zeros
};

// Of bytes: requantise(sum · multiplier, shift, out_zero_point).
struct Requantisation {
    const int32_t *multiplier = nullptr, *shift = nullptr, *weight_zero_point = nullptr;      // shifts: 0 … 63
    bool per_channel = false;                                     // else one of each serves all channels
    uint8_t out_zero_point = 0;

    int entry(int channel) const { return per_channel ? channel : 0; }
    int16_t weight_zero(int channel) const { return int16_t(weight_zero_point[entry(channel)]); }
};

struct SumOrder;                      // sum_order.h
class SortedWeights;                  // sorted_weights.h

constexpr int most_end_columns = 3;

template <class T> struct Convolution {
    const T* in = nullptr;
    int in_channels = 0;
    ptrdiff_t in_plane = 0;           // samples from channel to channel
    ptrdiff_t in_row = 0;             // and from row to row; 0: rows are dense
    T* out = nullptr;
    int out_channels = 0;
    ptrdiff_t out_plane = 0, out_row = 0;
    const T* weights = nullptr;       // output channel, input channel, window row, window column; or else
    WeightBlocks blocks = {};         // as these say
    const SortedWeights* sorted = nullptr;    // of bytes; null: each run sorts them
    const BiasOf<T>* bias = nullptr;  // one for each output channel; null: zeros
    Axis rows = {}, columns = {};
    BorderMode border = BorderMode::constant;
    T border_value = {};
    bool depthwise = false;           // channel i of the output sees channel i of the input alone
    const SumOrder* order = nullptr;  // null: the plain one
    const SumOrder* end_order = nullptr;      // depthwise floats: of the last `end_columns` outputs of each row
    int end_columns = 0;              // up to most_end_columns
    Activation<T> activation = {};
    Requantisation requantisation = {};
    Axis slices = {1, 1, 1, 1, 1, 0};
    ptrdiff_t in_slice = 0, out_slice = 0;
    bool channels_innermost = false;  // not of bytes: weights and sums go by window row, window column, input channel

    ptrdiff_t in_pitch() const { return in_row ? in_row : columns.in; }
    // The planes of the input that one output sees.
    int planes_seen() const { return (depthwise ? 1 : in_channels) * slices.taps; }
};

// Enough for this convolution, and for every one that differs in fewer outputs, other pads or its order.
template <class T> size_t staging_bytes(const Convolution<T>& c);
// A window of one sample may write between the output's rows too, where they are as far apart as the input's.
template <class T> void convolve(const Convolution<T>& c, void* staging);
}
