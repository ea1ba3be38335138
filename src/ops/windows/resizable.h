// What both resizes ask of their tensors on the CPU.
#pragma once
#include "ops/frame/view.h"

namespace ops {
// Only bytes may shrink to one row or column.
inline bool is_resizable(const TensorView& in, const TensorView& out) {
    return in.shape.n == out.shape.n && in.shape.c == out.shape.c &&
           (in.type == DataType::u8 || (out.shape.h > 1 && out.shape.w > 1));
}
}
