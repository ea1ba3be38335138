// How sharp an 8-bit image is, told by the strongest steps between neighbouring pixels: noise makes only weak ones.
//
//     ++histogram[abs(here - right) + abs(here - below)];      // for each pixel
//     const int64_t sharpness = sum_of_strongest(histogram, pixels / 20);
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>

using StepHistogram = std::array<int64_t, 512>;

inline int64_t sum_of_strongest(const StepHistogram& histogram, int64_t count) {
    int64_t sum = 0;
    for (size_t step = histogram.size() - 1; step > 0 && count > 0; --step) {
        const int64_t taken = std::min(count, histogram[step]);
        sum += int64_t(step) * taken;
        count -= taken;
    }
    return sum;
}
