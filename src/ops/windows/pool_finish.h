// What the builder writes into a pooling layer of two dimensions or three.
#pragma once
#include <bit>

#include "ops/windows/windows.h"

namespace ops {
template <class Layer> void write_pool_options(const PoolOptions& o, Layer& l) {
    l.pad_mode = o.pad_mode != PadMode::stored ? 1 : o.rounding == PoolRounding::up_inside ? 0 : 2;
    l.pad_type = uint32_t(o.pad_mode);
    l.window_h = o.window.h, l.window_w = o.window.w;
    l.stride_h = o.stride.h, l.stride_w = o.stride.w;
    l.pad_top = o.pad.top, l.pad_left = o.pad.left, l.pad_bottom = o.pad.bottom, l.pad_right = o.pad.right;
    l.global = o.whole_plane;
    l.method = uint32_t(o.kind);
    l.ceiling = o.rounding == PoolRounding::up;
}

// Pads stand for 0. Whole types keep theirs as the bits of the word that is a float for other data.
template <class Layer> void pad_with_zero_point(Finishing& f) {
    if (is_quantised(f.in().type)) f.parameters<Layer>().pad_value = std::bit_cast<float>(int32_t{f.in().zero_point});
}
}
