// What all samples of a plane come to.
//
//     const Plane<Half> plane = plane_of(in, n, c);
//     const float mean = float(sum_of(plane) / plane.samples());
//
// Sums have the same bits on every processor. Those of bytes are exact.
#pragma once
#include "ops/frame/view.h"

namespace ops {
// Of floats, halves or bytes.
template <class T> struct Plane {
    const T* data;
    int columns, rows = 1;
    ptrdiff_t row_step = 0;

    int64_t samples() const { return int64_t{rows} * columns; }
};

template <class T> Plane<T> plane_of(const ViewOf<T>& x, int n, int c) {
    if (x.has_dense_rows()) return {x.at(n, c), x.samples()};
    return {x.at(n, c), x.shape.w, x.shape.h, x.step[dim_h]};
}

template <class T> double sum_of(const Plane<T>& plane);
template <class T> double squares_about(const Plane<T>& plane, float mean);     // of bytes: a whole number
template <class T> float largest_of(const Plane<T>& plane);                     // passes over NaN

// The lowest finite value of a type.
template <class T> constexpr float lowest_of = 0;
template <> inline constexpr float lowest_of<float> = -0x1.fffffep127f;
template <> inline constexpr float lowest_of<Half> = -65504;
}
