#include "ops/frame/opencl/padding.h"

namespace ops {
namespace {
Int8 padding_sizes(const ClTensor& from, const ClTensor& to, int left, int top) {
    return {from.w, from.h, from.pitch, from.plane, to.pitch, to.plane, left, top};
}
}

ClTensor padded_input(ClLayer& l, ClSidePass& padding, BorderMode mode, float value, const Pads& pads) {
    if (!padding.enabled) return l.has_shapes() ? l.in() : ClTensor{};
    constexpr const char* names[] = {"padding_constant", "padding_reflect", "padding_symmetric", "padding_replicate"};
    const ClPass pass = l.pass(padding.kernel, size_t(mode) < std::size(names) ? names[size_t(mode)] : "");
    if (!pass) return {};
    const ClTensor in = l.in(), padded = l.temporary(padding.temporary, padding.buffer, with_pads(in, pads));
    if (mode == BorderMode::replicate)         // its work items take four channels
        pass.bind(padded, {in, padded, value, padding_sizes(in, padded, pads.left, pads.top), Int2{in.c, in.d}});
    else bind_padding(pass, in, padded, value, pads.left, pads.top);
    return padded;
}

Shape with_pads(Shape shape, const Pads& pads) {
    require(std::min({pads.top, pads.left, pads.bottom, pads.right}) >= 0, tarn_bad_argument);
    const int64_t rows = int64_t{shape.h} + pads.top + pads.bottom, columns = int64_t{shape.w} + pads.left + pads.right;
    require(std::max(rows, columns) <= INT32_MAX, tarn_no_room);
    shape.h = int32_t(rows), shape.w = int32_t(columns);
    return shape;
}

void bind_padding(const ClPass& pass, const ClTensor& from, const ClTensor& to, float value, int left, int top) {
    pass.bind(to, {from, to, value, padding_sizes(from, to, left, top)});
}
}
