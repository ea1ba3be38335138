// How a caller's buffer is laid out, beside the engine's own tensor, and moving elements between the two.
#pragma once
#include "ops/frame/layer.h"

namespace ops {
// Elements from one place to the next along N, C, D, H and W.
struct Strides {
    ptrdiff_t n, c, d, h, w;
    bool operator==(const Strides&) const = default;
};

// Rows, planes and items are rounded up as the caller said; `known` is false for other layouts.
struct HostLayout {
    explicit HostLayout(const TarnEdgeLayer& host);
    Strides strides = {};
    bool known = true;
};
Strides tensor_strides(const TarnTensor& tensor);

// Calls move(from, to) for every element, row after row.
template <class From, class To, class Move>
void move_elements(const TarnTensor& shape, const From* from, const Strides& f, To* to, const Strides& t, Move&& move) {
    const int32_t (&dims)[dimensions] = shape.dims;
    const int depth = f.d || t.d ? dims[dim_d] : 1;
    for (int n = 0; n < dims[dim_n]; ++n)
        for (int c = 0; c < dims[dim_c]; ++c)
            for (int d = 0; d < depth; ++d)
                for (int h = 0; h < dims[dim_h]; ++h) {
                    const From* const a = from + n * f.n + c * f.c + d * f.d + h * f.h;
                    To* const b = to + n * t.n + c * t.c + d * t.d + h * t.h;
                    for (int w = 0; w < dims[dim_w]; ++w) b[w * t.w] = move(a[w * f.w]);
                }
}
}
