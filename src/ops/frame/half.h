// Halves as a tensor stores them. Kernels widen them, compute in single precision, and round once, at the store.
//
//     widen(in.at(n, c, y), floats, count);           // a run at a time; vector.h loads and stores a vector at a time
//     narrow(floats, out.at(n, c, y), count);
#pragma once
#include <cstddef>

#include "common/half.h"

namespace ops {
// Its own conversions take some twenty instructions: they are for constants and for the rest of a row.
struct Half {
    Half() = default;
    constexpr explicit Half(float value) : bits(uint16_t(tarn_float_to_half(value))) {}
    constexpr explicit operator float() const { return half_to_float(bits); }

    uint16_t bits;
};

void widen(const Half* from, float* to, ptrdiff_t count);
void narrow(const float* from, Half* to, ptrdiff_t count);        // to the nearest, ties to even
}
