// Between YUV and RGB, by BT.601 with the full range: 0 … 255 in every component, grey at a chroma of 128.
//
//     const auto [r, g, b] = yuv_to_rgb_q16(y, u, v);
//
// Bytes go through Q16 and are rounded. Floats have constants of their own, and another way with what doesn't fit.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>

namespace ops {
template <class T> struct Rgb {
    T r, g, b;
};
struct Chroma {
    uint8_t u, v;
};
constexpr int no_chroma = 128, half_q16 = 1 << 15;

// What the chroma adds is rounded by itself, which comes to the same: the sums then take half as many vectors.
inline Rgb<uint8_t> yuv_to_rgb_q16(uint8_t y, uint8_t u, uint8_t v) {
    constexpr int v_to_r = 91881, u_to_g = -22544, v_to_g = -46793, u_to_b = 116130;
    const int blue = u - no_chroma, red = v - no_chroma;
    const auto luma_plus = [y](int added_q16) {
        const int16_t sum = int16_t(y + int16_t((added_q16 + half_q16) >> 16));
        return uint8_t(std::min<int16_t>(std::max<int16_t>(sum, 0), UINT8_MAX));
    };
    return {luma_plus(v_to_r * red), luma_plus(u_to_g * blue + v_to_g * red), luma_plus(u_to_b * blue)};
}

// Isn't clamped.
inline Rgb<float> yuv_to_rgb_floats(float y, float u, float v) {
    constexpr float v_to_r = 1.402f, u_to_g = -0.34414f, v_to_g = -0.71414f, u_to_b = 1.772f;
    const float blue = u - no_chroma, red = v - no_chroma;
    return {v_to_r * red + y, std::fma(v_to_g, red, u_to_g * blue) + y, u_to_b * blue + y};
}

inline int luma_q16(Rgb<uint8_t> c) {
    constexpr Rgb<int> weight = {19595, 38470, 7471};     // 1.0 in all
    return weight.r * c.r + weight.g * c.g + weight.b * c.b;
}

inline uint8_t luma_of(Rgb<uint8_t> c) { return uint8_t((luma_q16(c) + half_q16) >> 16); }

inline Chroma chroma_of(Rgb<uint8_t> c) {
    constexpr Rgb<int> to_u = {-11056, -21712, 32768}, to_v = {32768, -27440, -5328};
    const auto weighted = [c](Rgb<int> weight) {          // 1 … 256
        const int sum = weight.r * c.r + weight.g * c.g + weight.b * c.b + (no_chroma << 16) + half_q16;
        return uint8_t(std::min(sum >> 16, UINT8_MAX));
    };
    return {weighted(to_u), weighted(to_v)};
}

// Floats are cut off, not rounded. NaN becomes 0.
inline uint8_t weighted_byte(Rgb<float> c, Rgb<float> weight, float start) {
    const float sum = std::fma(weight.b, c.b, std::fma(weight.g, c.g, std::fma(weight.r, c.r, start)));
    return uint8_t(std::min(float{UINT8_MAX}, std::max(0.0f, sum)));
}

inline uint8_t luma_of(Rgb<float> c) {
    constexpr Rgb<float> weight = {0.299f, 0.587f, 0.114f};
    return weighted_byte(c, weight, 0);
}

inline Chroma chroma_of(Rgb<float> c) {
    constexpr Rgb<float> to_u = {-0.1687f, -0.3313f, 0.5f}, to_v = {0.5f, -0.4187f, -0.0813f};
    return {weighted_byte(c, to_u, no_chroma), weighted_byte(c, to_v, no_chroma)};
}
}
