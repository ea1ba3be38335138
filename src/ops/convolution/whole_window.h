// A convolution whose window is its whole input. Its one output would fill a single lane of a tile, so each channel is
// a dot product instead.
//
//     if (is_whole_window(c)) convolve_whole_window(c, staging);           // staging_bytes(c) are enough
#pragma once
#include "ops/convolution/convolve.h"

namespace ops {
template <class T> bool is_whole_window(const Convolution<T>& c) {
    constexpr int smallest = 8;
    const auto covers = [](const Axis& a) {
        return a.taps >= smallest && a.taps == a.in && a.spacing == 1 && a.origin == 0 && a.out == 1;
    };
    return covers(c.rows) && covers(c.columns);
}

// Weights are plain, and there is no activation. Floats add one dot product for each input channel to the bias.
void convolve_whole_window(const Convolution<float>& c, void* staging);
void convolve_whole_window(const Convolution<uint8_t>& c, void* staging);

// Eight partial sums, on every processor; what is left of the values follows one by one.
float dot_product(const float* a, const float* b, ptrdiff_t count);
}
