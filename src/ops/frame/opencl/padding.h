// The pass that gives a layer's input a border, ahead of a kernel with a window.
//
//     const ClTensor source = padded_input(l, state.padding, BorderMode::constant, 0, pads);
//     if (ClPass pass = l.pass(state.kernel, name)) ...
#pragma once
#include "ops/frame/border_mode.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/pads.h"

namespace ops {
// A pass beside the main one, with the temporary between them.
#pragma pack(push, 1)
struct ClSidePass {
    TarnClKernelSlot kernel;
    TarnTensor temporary;
    ClBufferNumber buffer;
    uint32_t enabled;

    void each_part(auto& visit) { visit(kernel), visit(temporary), visit(buffer); }
};
#pragma pack(pop)
static_assert(sizeof(ClSidePass) == 192);

// Without that pass: the input itself. As long as the layer has no shapes: nothing.
ClTensor padded_input(ClLayer& l, ClSidePass& padding, BorderMode mode, float value, const Pads& pads);
ClTensor padded_volume(ClLayer& l, ClSidePass& padding, BorderMode mode, float value, const VolumePads& pads);

// The stem is "padding" or "padding3d". An unknown mode has no name.
std::string border_kernel(const char* stem, BorderMode mode);
// The arguments of either kind. Negative pads cut.
void bind_border(const ClPass& pass, const ClTensor& from, const ClTensor& to, BorderMode mode, float value,
                 const Pads& pads);
void bind_border(const ClPass& pass, const ClTensor& from, const ClTensor& to, float value, const VolumePads& pads);
// What all padding kernels take: the smaller tensor lies within the larger from (left, top) on.
void bind_padding(const ClPass& pass, const ClTensor& from, const ClTensor& to, float value, int left, int top);
}
