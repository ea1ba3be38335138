// Copies the elements of one view into another of the same shape, whatever their steps.
//
//     copy(in.permuted({dim_n, dim_w, dim_h, dim_c, dim_d}), out);
//     copy_as<int32_t, float>(sums, out, [&](int32_t sum) { return float(sum) * factor; });
//
// Steps may be negative, and those of the source 0. The two sides don't overlap, unless they are the same.
#pragma once
#include "ops/frame/view.h"

namespace ops {
// The same type keeps its bits. Floats, halves and bytes become one another by their plain values, without any scale:
// halves are rounded; bytes are cut off, stay within 0 … 255, and take 0 for NaN.
void copy(const TensorView& from, const TensorView& to);

// Turns `count` elements that lie side by side into as many of the other side's type, which has at most 4 bytes.
using Conversion = void (*)(const void* context, const void* from, void* to, ptrdiff_t count);
void copy(const TensorView& from, const TensorView& to, Conversion conversion, const void* context);

template <class From, class To, class Convert>
void copy_as(const TensorView& from, const TensorView& to, const Convert& convert) {
    const Conversion each = [](const void* context, const void* source, void* target, ptrdiff_t count) {
        const Convert own = *static_cast<const Convert*>(context);      // a copy, which no store can change
        for (ptrdiff_t i = 0; i < count; ++i) static_cast<To*>(target)[i] = own(static_cast<const From*>(source)[i]);
    };
    copy(from, to, each, &convert);
}
}
