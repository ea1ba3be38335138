// Weights of the 256 levels of an 8-bit image: a bell of σ = 28 levels around a centre, or half a bell beside a
// flat 1.0. Fusion weights, ghost maps and face masks are all made from them.
//
//     const auto highlights = gaussian_weights(168, Flat::above);      // 1.0 from level 168 on
#pragma once
#include <array>
#include <cmath>
#include <cstddef>

enum class Flat { nowhere, below, above };

inline std::array<float, 256> gaussian_weights(int centre, Flat flat) {
    constexpr float width = 39.59798f;   // 28·√2
    std::array<float, 256> weights;
    for (int level = 0; level < 256; ++level) {
        const float d = float(level - centre) / width;
        const bool on_flat = (flat == Flat::below && level < centre) || (flat == Flat::above && level >= centre);
        weights[size_t(level)] = on_flat ? 1 : float(std::exp(-double(d * d)));
    }
    return weights;
}
