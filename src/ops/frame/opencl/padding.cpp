#include "ops/frame/opencl/padding.h"

namespace ops {
namespace {
Int8 padding_sizes(const ClTensor& from, const ClTensor& to, int left, int top) {
    return {from.w, from.h, from.pitch, from.plane, to.pitch, to.plane, left, top};
}
}

ClTensor padded_input(ClLayer& l, ClSidePass& padding, BorderMode mode, float value, const Pads& pads) {
    if (!padding.enabled) return l.has_shapes() ? l.in() : ClTensor{};
    const ClPass pass = l.pass(padding.kernel, border_kernel("padding", mode));
    if (!pass) return {};
    const ClTensor in = l.in(), padded = l.temporary(padding.temporary, padding.buffer, with_pads(in, pads));
    bind_border(pass, in, padded, mode, value, pads);
    return padded;
}

ClTensor padded_volume(ClLayer& l, ClSidePass& padding, BorderMode mode, float value, const VolumePads& pads) {
    if (!padding.enabled) return l.has_shapes() ? l.in() : ClTensor{};
    const ClPass pass = l.pass(padding.kernel, border_kernel("padding3d", mode));
    if (!pass) return {};
    const ClTensor in = l.in(), padded = l.temporary(padding.temporary, padding.buffer, with_pads(in, pads));
    bind_border(pass, in, padded, value, pads);
    return padded;
}

std::string border_kernel(const char* stem, BorderMode mode) {
    constexpr const char* words[] = {"constant", "reflect", "symmetric", "replicate"};
    return size_t(mode) < std::size(words) ? kernel_name("%s_%s", stem, words[size_t(mode)]) : "";
}

void bind_border(const ClPass& pass, const ClTensor& from, const ClTensor& to, BorderMode mode, float value,
                 const Pads& pads) {
    if (mode == BorderMode::replicate)         // its work items take four channels
        pass.bind(to, {from, to, value, padding_sizes(from, to, pads.left, pads.top), Int2{from.c, from.d}});
    else bind_padding(pass, from, to, value, pads.left, pads.top);
}

void bind_border(const ClPass& pass, const ClTensor& from, const ClTensor& to, float value, const VolumePads& pads) {
    const Pads& plane = pads.plane;
    pass.bind(to, {from, to, value,
                   Int16{from.w, from.h, from.d, from.pitch, from.plane, to.d, to.pitch, to.plane, plane.left,
                         plane.right, plane.top, plane.bottom, pads.front, pads.back}});
}

void bind_padding(const ClPass& pass, const ClTensor& from, const ClTensor& to, float value, int left, int top) {
    pass.bind(to, {from, to, value, padding_sizes(from, to, left, top)});
}
}
