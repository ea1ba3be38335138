/*
 * Transforms 16 columns at once by treating each row of the block as one vector, so every
 * operation works on all columns side by side. Forward and inverse share one table and use the
 * symmetry of the cosines, which halves the multiplications.
 */
#include "brivex/dct.h"

#include <array>
#include <cmath>
#include <cstring>
#include <numbers>

namespace {
constexpr int size = 16, half = 8;
typedef float Row __attribute__((vector_size(size * sizeof(float))));

// cosines[k][i]: how much of coefficient k is in sample i. Mirrored samples have the same of the even ones, and the
// opposite of the odd ones: half a row is enough.
const auto cosines = [] {
    // The factor is 0.25 for k = 0 and about 0.354 for the others, which gives each full row of 16
    // the length 1; hence the inverse can use the same table.
    std::array<std::array<float, half>, size> table;
    for (size_t k = 0; k < size; ++k)
        for (size_t i = 0; i < half; ++i)
            table[k][i] =
                float(std::cos(std::numbers::pi * double((2 * i + 1) * k) / 32) * (k ? std::numbers::sqrt2 : 1) * 0.25);
    return table;
}();
}

void brivex_dct16_columns(const float* source, float* destination) {
    // The whole input is copied before anything is written, which is what lets both pointers name
    // the same block.
    Row in[size];
    std::memcpy(in, source, sizeof in);
    Row sums[half], differences[half];
    // A column of sixteen 4s gives sums of 8 and differences of 0, so coefficient 0 becomes 8 × 8
    // × 0.25 = 16 and the odd ones vanish.
    for (int i = 0; i < half; ++i) {
        sums[i] = in[i] + in[size - 1 - i];
        differences[i] = in[i] - in[size - 1 - i];
    }
    for (size_t k = 0; k < size; k += 2) {
        Row even = {}, odd = {};
        for (size_t i = 0; i < half; ++i) {
            even += cosines[k][i] * sums[i];
            odd += cosines[k + 1][i] * differences[i];
        }
        std::memcpy(destination + size * k, &even, sizeof even);
        std::memcpy(destination + size * (k + 1), &odd, sizeof odd);
    }
}

void brivex_idct16_columns(const float* source, float* destination) {
    Row in[size];
    std::memcpy(in, source, sizeof in);
    for (size_t i = 0; i < half; ++i) {
        Row even = {}, odd = {};
        for (size_t k = 0; k < size; k += 2) {
            even += cosines[k][i] * in[k];
            odd += cosines[k + 1][i] * in[k + 1];
        }
        // Sample 15 − i has the same even part as sample i and the opposite odd part.
        const Row near = even + odd, far = even - odd;
        std::memcpy(destination + size * i, &near, sizeof near);
        std::memcpy(destination + size * (size - 1 - i), &far, sizeof far);
    }
}
