// The border that a layer with a window asks for, as the records of both GPU back ends work it out.
//
//     if (may_have_border(layer)) scratch = plan.take(with_pads(input, pads_of(layer)), type);
#pragma once
#include "ops/frame/options.h"
#include "ops/frame/shape.h"
#include "ops/frame/window.h"

namespace ops {
struct VolumePads {
    Pads plane;
    int front, back;
};

template <class Layer>
concept OfVolumes = requires(Layer l) { l.pad_d_begin; };

// As the shape rule has settled them.
template <class Layer> Pads pads_of(const Layer& l) { return {l.pad_top, l.pad_left, l.pad_bottom, l.pad_right}; }
template <OfVolumes Layer> VolumePads pads_of(const Layer& l) {
    return {{l.pad_h_begin, l.pad_w_begin, l.pad_h_end, l.pad_w_end}, l.pad_d_begin, l.pad_d_end};
}

inline bool has_pads(const Pads& pads) { return pads.top || pads.left || pads.bottom || pads.right; }
inline bool has_pads(const VolumePads& pads) { return has_pads(pads.plane) || pads.front || pads.back; }
template <class Layer> bool has_pads(const Layer& l) { return has_pads(pads_of(l)); }

// Throws 2 for a negative pad, 1 for a shape too large to count.
Shape with_pads(Shape shape, const Pads& pads);
Shape with_pads(Shape shape, const VolumePads& pads);

// Of a convolution: with its present input, or with another one.
template <class Layer> bool may_have_border(const Layer& l) {
    bool is_wide = l.kernel_h > 1 || l.kernel_w > 1;
    if constexpr (OfVolumes<Layer>) is_wide |= l.kernel_d > 1;
    return has_pads(l) || (PadMode(l.pad_type) == PadMode::same && is_wide);
}

// The shape rule of a convolution lets a stride hide that the window is larger than its padded input.
template <class Layer> bool window_fits(const Layer& l, const Shape& padded) {
    const auto fits = [](int32_t size, int32_t window, int32_t dilation) {
        return WindowAxis{size, window, 1, dilation}.reach() <= size;
    };
    if constexpr (OfVolumes<Layer>)
        if (!fits(padded.d, l.kernel_d, l.dilation_d)) return false;
    return fits(padded.h, l.kernel_h, l.dilation_h) && fits(padded.w, l.kernel_w, l.dilation_w);
}
}
