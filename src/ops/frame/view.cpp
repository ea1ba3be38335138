/*
 * Works out where a tensor's elements lie, as steps counted in elements, and derives further views
 * without copying samples. planar_view builds each step from the one inside it and rounds up by
 * the tensor's alignments on the way; view replaces the result for unaligned nhwc tensors.
 * Products of extents go through times, so huge ones saturate instead of wrapping, and
 * storage_bytes can recognise them.
 */
#include "ops/frame/view.h"

#include <algorithm>

namespace ops {
namespace {
// Leaves room above: aligned may still add to it, and used_bytes may sum five such terms, without
// overflow.
constexpr ptrdiff_t beyond_memory = ptrdiff_t{1} << 56;

// Steps of elements without gaps; the axes are named from the innermost on.
TensorView packed(TensorView view, const std::array<Dimension, dimensions>& axes) {
    ptrdiff_t step = 1;
    for (const Dimension axis : axes) {
        view.step[axis] = step;
        step = times(step, view.shape[axis]);
    }
    return view;
}
}

ptrdiff_t aligned(ptrdiff_t n, uint32_t step) { return step > 1 ? (n + step - 1) / step * step : n; }

ptrdiff_t times(ptrdiff_t a, ptrdiff_t b) {
    ptrdiff_t product;
    if (a < 1 || b < 1) return 0;
    return __builtin_mul_overflow(a, b, &product) ? beyond_memory : std::min(product, beyond_memory);
}

TensorView TensorView::part(Dimension axis, int first, int count, int stride) const {
    TensorView part = *this;
    // An outline keeps its address: moved, it could leave the first page and pass for data.
    if (!is_outline(data))
        part.data = static_cast<std::byte*>(data) + first * step[axis] * ptrdiff_t{element_size(type)};
    part.shape[axis] = count;
    // The start was reckoned with the old step: first 3, count 5 and stride 2 give places 3, 5, 7,
    // 9 and 11.
    part.step[axis] *= stride;
    return part;
}

TensorView TensorView::permuted(const std::array<Dimension, dimensions>& order) const {
    TensorView turned = *this;
    for (size_t i = 0; i < dimensions; ++i) {
        turned.shape[int(i)] = shape[order[i]];
        turned.step[i] = step[order[i]];
    }
    return turned;
}

TensorView TensorView::dense() const { return packed(*this, {dim_w, dim_h, dim_d, dim_c, dim_n}); }
TensorView TensorView::interleaved() const { return packed(*this, {dim_c, dim_w, dim_h, dim_d, dim_n}); }

TensorView planar_view(const TarnTensor& t) {
    TensorView v = {t.host, t.type, shape_of(t), {}, t.scale, t.zero_point};
    const bool padded_rows = t.align[0] > 1;             // a form for other engines: it has no further gaps
    const uint32_t row = padded_rows ? t.align[0] : t.align[t.layout == TarnLayout::ncdhw ? 4 : 3];
    v.step[dim_w] = 1;
    // In four dimensions, N, C, H, W = 2, 3, 5, 6 with align[3] = 4, align[1] = 16 and align[2] =
    // 4 puts rows 8 apart, planes aligned(40, 16) = 48 and items 48 · 4 = 192.
    v.step[dim_h] = aligned(v.shape.w, row);
    v.step[dim_d] = aligned(times(v.step[dim_h], v.shape.h), padded_rows ? 1 : t.align[1]);
    v.step[dim_c] = times(v.step[dim_d], v.shape.d);
    v.step[dim_n] = times(v.step[dim_c], aligned(v.shape.c, padded_rows ? 1 : t.align[2]));
    return v;
}

TensorView view(const TarnTensor& t) {
    bool unaligned = true;
    for (int i = 0; i < dimensions; ++i) unaligned &= t.align[i] <= 1;
    return t.layout == TarnLayout::nhwc && unaligned ? planar_view(t).interleaved() : planar_view(t);
}

uint64_t used_bytes(const TensorView& v) {
    ptrdiff_t last = 0;
    for (int axis = 0; axis < dimensions; ++axis) {
        if (v.shape[axis] < 1) return 0;
        // Adds up to the index of the last element, so padding after it isn't counted, unlike in
        // storage_bytes. A step of 0 adds nothing.
        last += times(ptrdiff_t{v.shape[axis]} - 1, v.step[axis]);
    }
    return uint64_t(last + 1) * element_size(v.type);
}

uint64_t storage_bytes(const TarnTensor& t) {
    const ptrdiff_t elements = times(planar_view(t).step[dim_n], t.dims[dim_n]);
    return elements >= beyond_memory ? UINT64_MAX : uint64_t(elements) * element_size(t.type);
}
}
