// What the builder writes into a pooling layer of two dimensions or three.
#pragma once
#include <bit>

#include "common/check.h"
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

inline bool meets_input(int in, int out, int window, int stride, int pad) {
    return pad < window && (out - 1) * stride - pad < in;
}

// Refuses windows beside the input, which have no value that all back ends would agree on. Pads stand for 0: whole
// types keep theirs as the bits of the word that is a float for other data.
template <class Layer> void finish_pooling(Finishing& f) {
    Layer& l = f.parameters<Layer>();
    const Shape in = shape_of(f.in()), out = shape_of(f.out());
    require(meets_input(in.h, out.h, l.window_h, l.stride_h, l.pad_top) &&
                meets_input(in.w, out.w, l.window_w, l.stride_w, l.pad_left),
            tarn_bad_argument);
    if constexpr (requires { l.window_d; })
        require(meets_input(in.d, out.d, l.window_d, l.stride_d, l.pad_front), tarn_bad_argument);
    if (is_quantised(f.in().type)) l.pad_value = std::bit_cast<float>(int32_t{f.in().zero_point});
}
}
