// The four bytes around a place, in one word: they are gathered one by one, and then blended as vectors.
#pragma once
#include <cstdint>

namespace ops {
using Quad = uint32_t;

inline Quad quad_at(const uint8_t* top, const uint8_t* bottom, uint32_t left, uint32_t right) {
    return Quad{top[left]} | Quad{top[right]} << 8 | Quad{bottom[left]} << 16 | Quad{bottom[right]} << 24;
}

// The weights of the right and the lower samples, in Q`bits`. Each step cuts off, and stays between its two samples.
template <int bits> uint8_t blend(Quad quad, int32_t across, int32_t down) {
    const auto sample = [quad](int i) { return int32_t(quad >> 8 * i & UINT8_MAX); };
    const auto between = [](int32_t from, int32_t to, int32_t weight) { return from + ((to - from) * weight >> bits); };
    return uint8_t(between(between(sample(0), sample(1), across), between(sample(2), sample(3), across), down));
}
}
