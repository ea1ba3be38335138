// How many windows a pooling layer has along an axis, in two dimensions or three.
#pragma once
#include "ops/frame/window.h"

namespace ops {
// Pad mode 0 rounds up; 2 … 4 do when the layer's `ceiling` says so; all others take their pads from the pad type.
template <class Layer> bool pads_by_type(const Layer& l) { return l.pad_mode == 1 || l.pad_mode > 4; }

// `padded`: along any axis. In mode 0 no window of such a layer starts beyond the input.
template <class Layer> int64_t pooled_extent(const Layer& l, const WindowAxis& axis, AxisPads pads, bool padded) {
    if (pads_by_type(l) || (l.pad_mode && !l.ceiling)) return axis.outputs(pads.begin, pads.end);
    const int64_t up = axis.outputs(pads.begin, pads.end + axis.stride - 1);
    return l.pad_mode == 0 && padded && (up - 1) * axis.stride >= axis.in + pads.begin ? up - 1 : up;
}
}
