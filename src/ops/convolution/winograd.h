// A convolution of 3 x 3 with stride 1 by Winograd's F(2 x 2, 3 x 3): 16 products in place of 36 for four outputs.
//
// A tile of 2 x 2 outputs sees 4 x 4 samples. These are transformed, multiplied position by position with transformed
// weights and summed over the input channels, and the sums are transformed back.
//
//     c.weights = ..., c.blocks = weight_blocks(type, TarnLayout::winograd_3x3, outputs, inputs);
//     winograd(c, scratch);                        // winograd_bytes(c) of it
//
// A float's bits depend on its place in its tile, a half's also on the tile's number and on the channel. Bytes are
// exact up to 917 input channels; their transformed weights have 16 bits, no zero point, and are four times too large.
//
// Volumes take one more pass, along the depth: 64 products in place of 216 for eight outputs. Their bytes lose the
// input's zero point, have weights that are eight times too large, and are exact up to 152 input channels.
#pragma once
#include <array>

#include "ops/convolution/convolve.h"

namespace ops {
constexpr int winograd_window = 4, winograd_positions = winograd_window * winograd_window;
constexpr int volume_positions = winograd_window * winograd_positions;
constexpr int fewest_for_winograd = 16;       // channels on both sides: below, the transforms cost more than they save

void winograd(const Convolution<float>& c, void* scratch);
void winograd(const Convolution<Half>& c, void* scratch);
void winograd(const Convolution<uint8_t>& c, void* scratch);
void volume_winograd(const Convolution<float>& c, void* scratch);
void volume_winograd(const Convolution<uint8_t>& c, uint8_t in_zero_point, void* scratch);

// Enough also for fewer outputs and other pads.
template <class T> size_t winograd_bytes(const Convolution<T>& c);

// The tiles as the outputs of a convolution, for staging their samples.
template <class T> Convolution<T> tile_windows(Convolution<T> c) {
    for (Axis* a : {&c.rows, &c.columns, &c.slices})
        if (a != &c.slices || a->taps > 1) *a = {a->in, (a->out + 1) / 2, winograd_window, 2, 1, a->origin};
    return c;
}

// Channels from position to position of a batch. An even number would bring positions into the same sets of the cache.
constexpr int position_pitch(int channels) { return channels | 1; }

// Three weights along one axis, transformed; and a window, row by row, along both or all three.
constexpr std::array<double, winograd_window> winograd_weights(double a, double b, double c) {
    return {a, (a + b + c) / 2, (a - b + c) / 2, c};
}
std::array<double, winograd_positions> winograd_weights(std::span<const double, 9> window);
std::array<double, volume_positions> winograd_weights(std::span<const double, 27> window);

template <class T> using WinogradNumber = std::conditional_t<is_byte<T>, int16_t, T>;     // a sample, or a weight

// Plain weights, `taps` to a window, as the kernels multiply them: by output channel, input channel and position.
template <size_t taps, class T>
std::vector<WinogradNumber<T>> transformed_weights(std::span<const T> weights, int32_t zero_point) {
    constexpr double factor = !is_byte<T> ? 1 : taps == 9 ? 4 : 8;        // which makes whole numbers of them
    std::vector<WinogradNumber<T>> all;
    for (size_t first = 0; first < weights.size(); first += taps) {
        double window[taps];
        for (size_t k = 0; k < taps; ++k) window[k] = double(float(weights[first + k])) - (is_byte<T> ? zero_point : 0);
        for (const double u : winograd_weights(window)) all.push_back(WinogradNumber<T>(float(factor * u)));
    }
    return all;
}
}
