// What a guided filter finds in one window: the straight line through the guide that fits the input best.
//
//     const GuidedLine line = fit_line(sums, 25, 4.0, 255);
//     filtered = (line.a * guide + line.b * 64) >> 10;
#pragma once
#include <algorithm>

#include "common/fixed_point.h"

template <class Sum> struct GuidedSums { Sum I, p, Ip, II; };   // over a window: guide, input, and their products

struct GuidedLine {
    int32_t a;   // Q10, within ±32
    int32_t b;   // Q4, within ±4096
};

// The window has n pixels. Where the input is 0, or reaches the flat level on average, the line is level.
template <class Sum, class Real> GuidedLine fit_line(const GuidedSums<Sum>& sum, int n, Real epsilon, int flat_level) {
    if (sum.p < 1 || sum.p >= Sum(flat_level) * n) return {0, int32_t(16 * sum.p / n)};
    const Real k = Real(1) / Real(n);
    const Real I = k * Real(sum.I), p = k * Real(sum.p), Ip = k * Real(sum.Ip), II = k * Real(sum.II);
    const Real a = (Ip - I * p) / (II - I * I + epsilon), b = p - I * a;
    return {to_int(std::clamp<Real>(a, -32, 32) * 1024), to_int(std::clamp<Real>(b, -4096, 4096) * 16)};
}
