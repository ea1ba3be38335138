// The extents of a tensor, in the order in which they are stored.
//
//     const Shape image = {1, 3, 320, 320}, volume = {1, 8, 40, 40, 16};       // N, C, H, W and, last, D
#pragma once
#include "engine/net_block.h"

namespace ops {
using DataType = TarnDataType;
using Backend = TarnBackendId;

struct Shape {
    int32_t n = 1, c = 1, h = 1, w = 1, d = 1;

    // By Dimension.
    constexpr int32_t& operator[](int axis) { return this->*axes[axis]; }
    constexpr int32_t operator[](int axis) const { return this->*axes[axis]; }
    constexpr size_t elements() const { return size_t(n) * size_t(c) * size_t(d) * size_t(h) * size_t(w); }
    bool operator==(const Shape&) const = default;

    static constexpr int32_t Shape::*axes[dimensions] = {&Shape::n, &Shape::c, &Shape::h, &Shape::w, &Shape::d};
};

// A D below 1 counts as 1: shape rules of four dimensions leave it as a model has stored it.
inline Shape shape_of(const TarnTensor& t) {
    return {t.dims[dim_n], t.dims[dim_c], t.dims[dim_h], t.dims[dim_w], t.dims[dim_d] < 1 ? 1 : t.dims[dim_d]};
}

inline void write_shape(const Shape& shape, int32_t (&dims)[dimensions]) {
    for (int axis = 0; axis < dimensions; ++axis) dims[axis] = shape[axis];
}

constexpr bool is_quantised(DataType type) { return type == DataType::u8 || type == DataType::i16; }
}
