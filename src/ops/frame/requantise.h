// From sums of 8-bit data back to bytes: a multiplier, a shift that rounds, the output's zero point, and 0 … 255.
//
//     if (!is_shift(l.shift)) return tarn_bad_argument;
//     y = requantise(int64_t{x - in.zero_point} * l.multiplier, l.shift, out.zero_point);
#pragma once
#include <algorithm>
#include <cstdint>

namespace ops {
constexpr bool is_shift(int64_t shift) { return shift >= -63 && shift <= 63; }

// v / 2^shift, halves upward. A shift of 0 has no rounding term; a negative one goes to the left, and saturates.
constexpr int64_t shifted(int64_t v, int shift) {
    if (shift > 0) return (v >> shift) + (v >> (shift - 1) & 1);
    if (v > INT64_MAX >> -shift) return INT64_MAX;
    return v < INT64_MIN >> -shift ? INT64_MIN : v << -shift;
}

constexpr uint8_t requantise(int64_t scaled, int shift, int32_t zero_point) {
    const int64_t zero = zero_point;
    return uint8_t(std::clamp(shifted(scaled, shift), -zero, UINT8_MAX - zero) + zero);
}

static_assert(requantise(5, 1, 0) == 3 && requantise(-5, 1, 0) == 0 && requantise(-5, 1, 10) == 8);
static_assert(requantise(7, 0, 1) == 8 && requantise(3, -2, 0) == 12 && requantise(INT64_MAX / 2, -9, 3) == 255);
static_assert(requantise(INT64_MAX, 63, 0) == 1 && requantise(-1, -63, 255) == 0);
}
