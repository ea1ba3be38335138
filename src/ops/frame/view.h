// A tensor as a kernel on the CPU sees it: its elements, their extents, and the steps between them.
//
//     const ViewOf<Half> in = view(input(net, layer));
//     const Half* row = in.at(n, c, y);
//     copy(in.part(dim_w, 0, 4), out.part(dim_w, 8, 4));           // copy.h
//
// All rounding up of rows and planes happens here: no kernel does any. What lies between rows and planes is nobody's:
// it may hold anything, and may be the end of a caller's buffer.
#pragma once
#include <array>

#include "ops/frame/half.h"
#include "ops/frame/shape.h"

namespace ops {
using Steps = std::array<ptrdiff_t, dimensions>;      // in elements, by Dimension

// A layer may be asked whether it would run: it then does all that a run does, but for the samples. Its tensors lie in
// the first page of memory, where no data ever is.
constexpr uintptr_t first_page = 4096;
inline bool is_outline(const void* data) { return reinterpret_cast<uintptr_t>(data) < first_page; }

struct TensorView {
    void* data = nullptr;
    DataType type = DataType::none;
    Shape shape;
    Steps step = {};
    float scale = 1;                                  // of 8 and 16 bits: q stands for (q − zero point) · scale
    int32_t zero_point = 0;

    ptrdiff_t offset(int n, int c, int y = 0, int x = 0, int z = 0) const {
        return n * step[dim_n] + c * step[dim_c] + z * step[dim_d] + y * step[dim_h] + x * step[dim_w];
    }
    int samples() const { return shape.h * shape.w; }                         // of a plane
    // What a loop over the items goes by: none where the view only outlines samples.
    int items() const { return is_outline(data) ? 0 : shape.n; }
    bool has_dense_rows() const { return step[dim_w] == 1 && step[dim_h] == shape.w; }

    // `count` places along an axis, from `first` on, `stride` apart; a stride of 0 repeats one place.
    TensorView part(Dimension axis, int first, int count, int stride = 1) const;
    // Axis i of the result is axis order[i] of this view.
    TensorView permuted(const std::array<Dimension, dimensions>& order) const;
    // The same memory, taken to be without gaps: as N, C, D, H, W, or as N, D, H, W, C.
    TensorView dense() const;
    TensorView interleaved() const;
};

template <class T> constexpr DataType type_of = DataType::none;
template <> inline constexpr DataType type_of<float> = DataType::f32;
template <> inline constexpr DataType type_of<Half> = DataType::f16;
template <> inline constexpr DataType type_of<uint8_t> = DataType::u8;
template <> inline constexpr DataType type_of<uint16_t> = DataType::i16;
template <> inline constexpr DataType type_of<int32_t> = DataType::i32;
template <class T> constexpr bool is_byte = type_of<T> == DataType::u8;

// Has no data when the tensor holds another type.
template <class T> struct ViewOf : TensorView {
    ViewOf() = default;
    ViewOf(const TensorView& any) : TensorView(any) {
        if (type != type_of<T>) data = nullptr;
    }
    T* at(int n, int c, int y = 0, int x = 0, int z = 0) const { return static_cast<T*>(data) + offset(n, c, y, x, z); }
};

// One item, of which rows and channels begin so many elements apart.
template <class T> TensorView planar_view(const T* data, const Shape& shape, ptrdiff_t row, ptrdiff_t channel) {
    return {const_cast<T*>(data), type_of<T>, shape, {0, channel, row, 1, shape.h * row}};
}

// Planes follow one another as N, C, D. The tensor's alignments round up rows ([0] or [3]; in five dimensions [4]),
// planes ([1]) and the number of channels ([2]). Channels come last in layout nhwc, but only without any alignment: the
// choice of a kernel gives every ordinary tensor one, whatever its layout says.
TensorView view(const TarnTensor& tensor);
TensorView planar_view(const TarnTensor& tensor);                             // channels first in any layout
uint64_t storage_bytes(const TarnTensor& tensor);                             // UINT64_MAX: more than any memory holds
uint64_t used_bytes(const TensorView& view);                                  // up to the end of the last element

// n, rounded up; saturates far below the end of its type, like the product.
ptrdiff_t aligned(ptrdiff_t n, uint32_t step);
ptrdiff_t times(ptrdiff_t a, ptrdiff_t b);

// Calls visit(n, c, y, z, count) for runs of elements that lie side by side in each of the views: whole planes, or
// else rows. The first view gives the shape.
template <class Visit, class... More> void each_run(Visit&& visit, const TensorView& first, const More&... more) {
    const bool planes = (first.has_dense_rows() && ... && more.has_dense_rows());
    const Shape& shape = first.shape;
    for (int n = 0; n < first.items(); ++n)
        for (int c = 0; c < shape.c; ++c)
            for (int z = 0; z < shape.d; ++z)
                for (int y = 0; y < (planes ? 1 : shape.h); ++y) visit(n, c, y, z, planes ? first.samples() : shape.w);
}
}
