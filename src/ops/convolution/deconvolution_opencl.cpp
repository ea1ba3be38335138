// Deconvolution on OpenCL: the source gets a border of zeros, a kernel computes the whole result from its top left
// corner on, and a last pass cuts the output out of that. The first and the last are left out where they have nothing
// to do.
#include <algorithm>

#include "ops/convolution/deconvolution_layer.h"
#include "ops/convolution/layer_opencl.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct Sides {
    int32_t top, left, bottom, right;

    bool any_positive() const { return top > 0 || left > 0 || bottom > 0 || right > 0; }
    bool operator==(const Sides&) const = default;
};
struct TarnClDeconvState {
    Word tag;
    TarnClKernelSlot kernel;
    ClSidePass padding;
    Sides pads;                                // of the source
    ClSidePass cropping;
    ClActivation activation;
    uint32_t reserved;
    Sides margins;                             // of the whole result around the output
    uint8_t reserved2[108];

    void each_part(auto& visit) { visit(kernel), padding.each_part(visit), cropping.each_part(visit); }
};
#pragma pack(pop)
static_assert(sizeof(TarnClDeconvState) == 612 && offsetof(TarnClDeconvState, cropping) == 284);
static_assert(offsetof(TarnClDeconvState, activation) == 476 && offsetof(TarnClDeconvState, margins) == 488);

Sides border_of(const DeconvolutionLayer& p) {
    require(std::min({p.kernel_h, p.kernel_w, p.stride_h, p.stride_w}) > 0, tarn_bad_argument);
    const int32_t rows = (p.kernel_h - 1) / p.stride_h, columns = (p.kernel_w - 1) / p.stride_w;
    return {rows, columns, rows, columns};
}

Sides margins_of(const DeconvolutionLayer& p) {
    require(std::min({p.pad_top, p.pad_left, p.pad_bottom, p.pad_right}) >= 0, tarn_bad_argument);
    return {p.pad_top - p.out_pad_top, p.pad_left - p.out_pad_left, p.pad_bottom - p.out_pad_bottom,
            p.pad_right - p.out_pad_right};
}

// Of the two kernels that leave out the first row and column themselves; else empty.
std::string cropping_suffix(const DeconvolutionLayer& p, const Sides& margins) {
    const std::string plain = window_name("deconv", p);
    if (p.group >= 2 || margins.top != 1 || margins.left != 1) return "";
    if (plain == "deconv_k3x3_s2x2_d1x1") return "_p1x1";
    return plain == "deconv_k4x4_s2x2_d1x1" && margins == Sides{1, 1, 1, 1} ? "_p1x1x1x1" : "";
}

void passes(ClLayer& l) {
    const DeconvolutionLayer& p = l.parameters<DeconvolutionLayer>();
    TarnClDeconvState& state = l.state<TarnClDeconvState>();
    require(l.head.inputs.count == 1, tarn_unsupported);
    if (l.has_shapes()) state.pads = border_of(p), state.margins = margins_of(p);
    const Sides pads = state.pads, margins = state.margins;
    require(margins.top >= 0 && margins.left >= 0, tarn_unsupported);
    const bool starts_at_corner = margins.top == 0 && margins.left == 0;
    const ClTensor source =
        padded_input(l, state.padding, BorderMode::constant, 0, {pads.top, pads.left, pads.bottom, pads.right});

    ClSidePass& cropping = state.cropping;
    const std::string suffix = cropping.enabled ? "" : cropping_suffix(p, margins);
    ClTensor result;
    if (const ClPass pass = l.pass(state.kernel, window_name(p.group >= 2 ? "group_deconv" : "deconv", p) + suffix)) {
        require(state.padding.enabled || !pads.any_positive(), tarn_bad_argument);
        require(cropping.enabled || starts_at_corner || !suffix.empty(), tarn_bad_argument);
        result = l.out();
        // Output that goes on beyond the whole result is the main kernel's too: it holds the bias.
        const Pads around = {margins.top, margins.left, std::max(0, +margins.bottom), std::max(0, +margins.right)};
        if (cropping.enabled) result = l.temporary(cropping.temporary, cropping.buffer, with_pads(result, around));
        bind_window(l, pass, source, result, checked_weights(l, p, source, result), p.group, state.activation);
    }

    if (cropping.enabled) {
        const bool copies = l.chose(cropping.kernel, "padding_constant", !margins.any_positive());
        if (const ClPass pass = l.pass(cropping.kernel, copies ? "padding_constant" : "padding_remove")) {
            require(!copies || starts_at_corner, tarn_bad_argument);
            bind_padding(pass, result, l.out(), p.pad_value, margins.left, margins.top);
        }
    }
    l.convert_constants();
}

void describe(Finishing& f) {
    const DeconvolutionLayer& p = f.parameters<DeconvolutionLayer>();
    TarnClDeconvState& state = f.state<TarnClDeconvState>();
    state.activation = store_window_constants(f, p);
    state.padding.enabled = border_of(p).any_positive();
    // Pads that the layer works out change with the input's size; from a window of three on, those at the top too.
    const Sides margins = margins_of(p);
    if (PadMode(p.pad_type) == PadMode::same) state.cropping.enabled = std::max(p.kernel_h, p.kernel_w) >= 3;
    else state.cropping.enabled = (margins.top || margins.left) && cropping_suffix(p, margins).empty();
}
}

const ClRecord cl_kernel_deconvolution = cl_record<TarnClDeconvState, 0x114>(passes, describe);
}
