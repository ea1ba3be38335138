// Samples of one bit depth become samples of another: halves round up, and nothing exceeds the new range.
#pragma once
#include <algorithm>

#include "common/view.h"

struct BitConversion {
    constexpr BitConversion(int in_bits, int out_bits)
        : factor(1u << (out_bits - in_bits + 10)), most((1u << out_bits) - 1) {}
    constexpr uint16_t operator()(uint16_t sample) const {
        return uint16_t(std::min((512 + factor * sample) >> 10, most));
    }

    uint32_t factor, most;   // factor: Q10
};

void convert_bits(In16 in, Out16 out, int in_bits, int out_bits);   // out may be in

// The same over bytes, with one pitch for both; equal depths write nothing.
void CovertRawToCertainBit(unsigned char* src, unsigned char* dst, int width, int height, int pitch, int in_bits,
                           int out_bits);
