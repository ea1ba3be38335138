// Convolution of 8 and 16 bits on Vulkan. A dense layer reads a padded copy; a grouped one makes its border as it goes.
#include <numeric>
#include <utility>

#include "engine/vulkan/context.h"
#include "ops/convolution/convolution_layer.h"
#include "ops/convolution/window_vulkan.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Three handles follow the tag and end at byte 28. Four sizes of 12 bytes then put pads at 76.
struct State {
    Word tag;
    VulkanPipeline main;
    VulkanScratch padded;
    VulkanPipeline padding;
    TarnVkSize padding_local, reserved, local, reserved2;
    uint32_t pads;                    // in a pass of its own
    uint32_t padded_index;

    void list(VulkanHandles each) { each(main, padded, padding); }
};
#pragma pack(pop)
static_assert(offsetof(State, padding_local) == 28 && offsetof(State, pads) == 76);

void vk_conv_quant_plan_pad(VulkanScratchPlan& plan) {
    const ConvolutionLayer& l = plan.parameters<ConvolutionLayer>();
    State& state = plan.state<State>();
    // Grouped layers get no copy, because their shader makes the border itself. on_vulkan must ask
    // for the scratch with the same shape and type as planned here: 224 × 224 with pads of 1
    // becomes 226 × 226.
    state.pads = may_have_border(l) && l.group == 1;
    if (state.pads) state.padded_index = plan.take(with_pads(shape_of(plan.in()), pads_of(l)), plan.in().type);
}

// Σ (x − x₀)(w − w₀) is Σ x (w − w₀), less a term that no input changes: that goes into the bias.
void fold_zero_point_into_bias(Finishing& f) {
    // The weights have to be in their plain order still, with the samples of one output next to
    // each other, as the sums run over consecutive stretches of depth samples.
    const std::span<uint8_t> weights = f.constants[0].elements<uint8_t>();
    const std::span<int32_t> bias = f.constants[1].elements<int32_t>();
    const size_t outputs = size_t(f.constants[0].shape.n), depth = weights.size() / outputs;
    require(bias.size() >= outputs, tarn_bad_argument);
    const int64_t zeros = int64_t{f.constants[0].quantisation.zero_point} * int64_t(depth);
    for (size_t o = 0; o < outputs; ++o) {
        const std::span<uint8_t> own = weights.subspan(o * depth, depth);
        // The sum starts at −zeros, which also makes it a 64-bit one. Weights 10, 12 and 14 with
        // zero point 11 give 36 − 33 = 3; with an input zero point of 3, a bias of 100 becomes 100
        // − 9 = 91.
        const int64_t folded = bias[o] - std::accumulate(own.begin(), own.end(), -zeros) * f.in().zero_point;
        // A bias that no longer fits 32 bits is refused, since wrapping it would shift the outputs
        // without notice.
        require(std::in_range<int32_t>(folded), tarn_bad_argument);
        bias[o] = int32_t(folded);
    }
}

void vk_conv_quant_pack_weights(Finishing& f) {
    // Folding changes the bias in place, so doing it again would subtract the term twice. Layers
    // with nothing to pack therefore leave here untouched.
    if (!has_weights_to_pack(f)) return;
    ConvolutionLayer& l = f.parameters<ConvolutionLayer>();
    // The order matters: the bias is settled by the old flag before that becomes 1, folding needs
    // a bias to write to, and packing comes last because folding reads the weights unpacked.
    settle_window_bias(f, l.bias_term);
    l.bias_term = 1;
    fold_zero_point_into_bias(f);
    pack_window_weights(f, l.group);
}

VulkanWords planes_of(const VulkanTensor& t) { return t.planes(t.blocks()); }

void on_vulkan(const VulkanLayer& layer, State& state) {
    constexpr uint32_t dense_columns = 6;
    const VulkanWindow<ConvolutionLayer> window(layer);
    const ConvolutionLayer& l = window.l;
    const VulkanTensor &in = window.in, &out = window.out;
    const Pads pads = pads_of(l);
    // The padded shape is worked out for grouped layers too, as the window must fit the input with
    // its border whoever makes that.
    const Shape larger = with_pads(in.shape(), pads);
    require(!l.per_channel, tarn_unsupported);
    require(l.bias_term || !in.zero_point, tarn_bad_argument);        // nothing holds its term
    require(window_fits(l, larger) && l.border_mode <= BorderMode::replicate, tarn_bad_argument);
    // Both passes get these words, since either may be the one that makes the border.
    const VulkanWords border = {l.border_mode, border_word(l.pad_value, in.type)};

    // Without a padding pass the main one reads the input itself.
    VulkanTensor source = in;
    if (state.pads) {
        source = layer.scratch(state.padded, state.padded_index, larger, in.type);
        layer.pass(state.padding, state.padding_local,
                   {.shader = "padding_quant",
                    .bindings = {in.read(), source.written()},
                    .words = {planes_of(in), planes_of(source), out.n, pads.left, pads.top, border},
                    .global = source.texels(),
                    .local = fitted_to_the_shape});
    }
    // The first match wins, so a grouped layer takes the depthwise shader even with a 3 × 3
    // window, and a constant tells it whether the layer is truly depthwise. After a padding pass,
    // left and top are 0, because the copy already starts at the border's corner. Dense shaders
    // work out six columns at a time, so an output 13 wide takes three steps across.
    layer.pass(state.main, state.local,
               {.shader = l.group > 1              ? "conv_depthwise_quant_w1h1"
                          : window.is_square(3, 1) ? "conv3x3_quant_w6h1"
                          : window.is_square(1, 1) ? "conv1x1_quant_w6h1"
                                                   : "conv_quant_w6h1",
                .constants = {tarn_vk_has_integer_dot_product() != 0, !state.pads && may_have_border(l),
                              window.is_depthwise()},
                .bindings = window.bindings(source),
                .words = {planes_of(source), planes_of(out), out.n, l.kernel_w, l.kernel_h, l.stride_w, l.stride_h,
                          l.dilation_w, l.dilation_h, state.pads ? 0 : pads.left, state.pads ? 0 : pads.top,
                          l.bias_term, l.activation, window.constants.quantisations(in, out), border, in.c, out.c,
                          l.group},
                .global = {groups_of(l.group > 1 ? 1 : dense_columns, out.w), out.h, out.slices()},
                .local = fitted_to_the_shape});
}
}

constexpr VulkanKernel vk_kernel_convolution_quant =
    vulkan_kernel<on_vulkan, 0x41e, 148>({vk_conv_quant_pack_weights, vk_conv_quant_plan_pad});
}
