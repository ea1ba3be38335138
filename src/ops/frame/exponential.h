// e to the power of each float of a vector: as good as single precision gets, in a few instructions.
#pragma once
#include <bit>

namespace ops {
template <class Floats> Floats exponential(Floats x) {
    using Wholes = decltype(x < x);
    const Floats limit = Floats{} + 88.37625885f;
    x = x < -limit ? -limit : x > limit ? limit : x;
    // x is n times ln 2, and a small rest.
    const Floats f = x * 1.44269502f + 0.5f;
    Floats n = __builtin_convertvector(__builtin_convertvector(f, Wholes), Floats);
    n -= f < n ? 1.0f : 0.0f;
    const Floats r = x + n * -0.69314718f;
    const Floats p =
        ((((1.98756912e-4f * r + 1.39819994e-3f) * r + 8.33345205e-3f) * r + 4.16657962e-2f) * r + 1.66666657e-1f) * r +
        0.5f;
    return (r + 1 + p * (r * r)) * std::bit_cast<Floats>((__builtin_convertvector(n, Wholes) + 127) << 23);
}
}
