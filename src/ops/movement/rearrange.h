// The copies that several movers are made of. Both views hold the same type.
#pragma once
#include "ops/frame/border_mode.h"
#include "ops/frame/copy.h"

namespace ops {
// 2 where the shapes differ: a layer's output isn't what its kernel makes.
int copy_exactly(const TensorView& from, const TensorView& to);

// Element k of one view becomes element k of the other, counted as N, C, D, H, W. 2 where the counts differ.
int copy_in_order(const TensorView& from, const TensorView& to);

// Along H, W and D the source begins so far into the target, or before it. N and C are the same on both sides.
struct Border {
    int64_t top = 0, left = 0, front = 0;
    BorderMode mode = BorderMode::replicate;
    const void* value = nullptr;              // of a constant border: one element
};
void copy_with_border(const TensorView& from, const TensorView& to, const Border& border);
}
