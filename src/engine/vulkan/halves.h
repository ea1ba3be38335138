// Floats to halves and back, as constants reach the device and dumps leave it.
#pragma once
#include "common/half.h"

constexpr uint16_t tarn_vk_f32_to_f16(float value) { return uint16_t(tarn_float_to_half(value)); }

// Exact; every NaN becomes 0x7fffffff.
constexpr float tarn_vk_f16_to_f32(uint16_t half) {
    const uint32_t exponent = half >> 10 & 31, fraction = half & 0x3ff, sign = uint32_t{half} >> 15 << 31;
    if (exponent == 31) return std::bit_cast<float>(fraction ? 0x7fffffffu : sign | 0x7f800000);
    const uint32_t size = exponent ? (exponent + 112) << 23 | fraction << 13
                                   : std::bit_cast<uint32_t>(float(fraction) * 0x1p-24f);
    return std::bit_cast<float>(sign | size);
}

inline void tarn_f32_to_f16_array(uint16_t* to, const float* from, int32_t count) {
    for (int32_t i = 0; i < count; ++i) to[i] = tarn_vk_f32_to_f16(from[i]);
}
inline void tarn_f16_to_f32_array(float* to, const uint16_t* from, int32_t count) {
    for (int32_t i = 0; i < count; ++i) to[i] = tarn_vk_f16_to_f32(from[i]);
}
