// Half precision: 1 sign bit, 5 of the exponent, 10 of the fraction.
#pragma once
#include <bit>
#include <cstdint>

// The nearest half, ties to even; every NaN becomes 0x7fff.
constexpr uint32_t tarn_float_to_half(float value) {
    const uint32_t bits = std::bit_cast<uint32_t>(value), size = bits & 0x7fffffff, sign = bits >> 16 & 0x8000;
    if (size > 0x7f800000) return 0x7fff;
    if (size >= 0x477ff000) return sign | 0x7c00;                     // 65520 and above: infinity
    if (size <= 0x33000000) return sign;                              // up to 2⁻²⁵
    const uint32_t exponent = size >> 23, fraction = size & 0x7fffff;
    const bool normal = exponent > 112;
    const uint32_t shift = normal ? 13 : 126 - exponent;
    const uint32_t whole = normal ? (exponent - 112) << 23 | fraction : fraction | 0x800000;
    const uint32_t rest = whole & ((1u << shift) - 1), half = 1u << (shift - 1), cut = whole >> shift;
    return sign | (cut + (rest > half || (rest == half && cut & 1)));     // a carry reaches the exponent by itself
}
static_assert(tarn_float_to_half(1) == 0x3c00 && tarn_float_to_half(-2) == 0xc000);
static_assert(tarn_float_to_half(65519.99f) == 0x7bff && tarn_float_to_half(65520) == 0x7c00);
static_assert(tarn_float_to_half(0x1p-25f) == 0 && tarn_float_to_half(0x1.8p-24f) == 2 &&
              tarn_float_to_half(0x1.4p-23f) == 2);
static_assert(tarn_float_to_half(0x1.ff8p-15f) == 0x03ff && tarn_float_to_half(0x1.ffcp-15f) == 0x0400);

// Exact.
constexpr float half_to_float(uint16_t half) {
    const uint32_t sign = uint32_t(half & 0x8000) << 16, size = half & 0x7fff;
    const uint32_t bits = size >= 0x7c00   ? 0x7f800000 | size << 13                          // infinity, NaN
                          : size >= 0x0400 ? (size << 13) + (112u << 23)
                                           : std::bit_cast<uint32_t>(float(size) * 0x1p-24f);
    return std::bit_cast<float>(sign | bits);
}
static_assert(half_to_float(0xc000) == -2 && half_to_float(0x7bff) == 65504 && half_to_float(1) == 0x1p-24f);
