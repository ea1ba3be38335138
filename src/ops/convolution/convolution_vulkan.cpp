// Convolution on Vulkan. The main pass knows no border, so one is made before it: in a padded copy, or, where it is
// zero and the input an image, by the sampler and by clearing what the image holds beside the tensor.
#include "engine/vulkan/context.h"
#include "engine/vulkan/memory.h"
#include "ops/convolution/convolution_layer.h"
#include "ops/convolution/window_vulkan.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// The strips to the right and below have sizes of their own, so they don't share a local size or
// its cached flag.
struct Margin {
    VulkanPipeline pipeline;
    TarnVkSize reserved, local;
    uint32_t cached;
};
// Two margins of 36 bytes lie between right at 60 and main at 132, so a change to Margin moves all
// that follows.
struct State {
    Word tag;
    uint32_t pads;                    // the layer has a border, or may get one with another input
    uint32_t three_passes;            // over transformed weights: there are no shaders for that
    VulkanScratch padded;
    VulkanPipeline padding;
    uint32_t padded_index;
    TarnVkSize reserved, padding_local;
    uint32_t padding_cached;
    Margin right, bottom;
    VulkanPipeline main;
    TarnVkSize reserved2, local;
    uint32_t reserved3, cached;

    void list(VulkanHandles each) { each(padded, padding, right.pipeline, bottom.pipeline, main); }
};
#pragma pack(pop)
static_assert(offsetof(State, padded_index) == 28 && offsetof(State, right) == 60 && offsetof(State, main) == 132);
static_assert(offsetof(State, local) == 152 && offsetof(State, cached) == 168);

using Window = VulkanWindow<ConvolutionLayer>;

void plan_padding(VulkanScratchPlan& plan) {
    const ConvolutionLayer& l = plan.parameters<ConvolutionLayer>();
    State& state = plan.state<State>();
    state.pads = may_have_border(l);
    // The copy is planned even where with_border may later do without it, as that choice is made
    // when the layer runs. The index is set only together with pads.
    if (state.pads) state.padded_index = plan.take(with_pads(shape_of(plan.in()), pads_of(l)), plan.in().type);
}

// Left and top borders lie outside the image, where the sampler answers. Those to the right and
// below may fall on texels that the image has beyond the tensor, and these hold leftovers.
void clear_margins(const VulkanLayer& layer, State& state, const VulkanTensor& in, const Pads& pads) {
    const auto clear = [&](Margin& margin, uint32_t left, uint32_t top, TarnVkSize size) {
        // The strip is cut to what the image really has. For a tensor 100 wide with a right pad of
        // 2, an image 101 wide leaves 1 column to clear, and one 100 wide leaves none, so the pass
        // doesn't run. The subtraction is unsigned: the image must be at least as large as the
        // tensor.
        const TarnVkSize in_image = {std::min(+size.x, tarn_vk_image_width(in.memory) - left),
                                     std::min(+size.y, tarn_vk_image_height(in.memory) - top), size.z};
        layer.pass(margin.pipeline, unless_cached(layer, margin.local, margin.cached),
                   {.shader = "clear",
                    .constants = 0,
                    .bindings = {in.written(), in.written()},
                    .words = {left, top, size.x, size.y, size.z, 0},
                    .global = in_image,
                    .runs = in_image.volume() > 0});
    };
    const uint32_t right = uint32_t(pads.right), bottom = uint32_t(pads.bottom);
    // The strip below takes in the corner: for 100 × 50 with pads of 2 and 3, these are 2 × 50 at
    // (100, 0) and 102 × 3 at (0, 50).
    clear(state.right, in.w, 0, {right, in.h, in.slices()});
    clear(state.bottom, 0, in.h, {in.w + right, bottom, in.slices()});
}

// Returns what the main pass reads.
VulkanTensor with_border(const VulkanLayer& layer, State& state, const Window& window) {
    const ConvolutionLayer& l = window.l;
    const VulkanTensor& in = window.in;
    const Pads pads = pads_of(l);
    const Shape larger = with_pads(in.shape(), pads);
    require(window_fits(l, larger), tarn_bad_argument);
    // Pads that turn up without having been planned for are refused, as there is no scratch for
    // them.
    require(l.border_mode <= BorderMode::replicate && (state.pads || !has_pads(l)), tarn_bad_argument);
    if (!state.pads) return in;
    // This way saves the copy, but writes to the input's own image, outside the tensor's extent.
    if (tarn_vk_uses_images() && l.border_mode == BorderMode::constant && l.pad_value == 0) {
        clear_margins(layer, state, in, pads);
        return in;
    }
    // Index, shape and type must agree with what plan_padding took.
    const VulkanTensor padded = layer.scratch(state.padded, state.padded_index, larger, in.type);
    layer.pass(state.padding, unless_cached(layer, state.padding_local, state.padding_cached),
               padding_pass(in, padded, pads, l.border_mode, l.pad_value, by_eight_channels(in)));
    return padded;
}

void on_vulkan(const VulkanLayer& layer, State& state) {
    require(!state.three_passes, tarn_unsupported);
    const Window window(layer);
    const ConvolutionLayer& l = window.l;
    const VulkanTensor source = with_border(layer, state, window), &out = window.out;
    // with_border hands back the input's memory unless it made a copy. That also holds for a layer
    // without a border, whose pads were checked to be zero, so the offsets below come out as 0.
    const bool pads_itself = source.memory == window.in.memory;
    const int32_t left = pads_itself ? l.pad_left : 0, top = pads_itself ? l.pad_top : 0;
    // One main pass runs each time, grouped or dense, so both can share this local size.
    TarnVkSize& local = unless_cached(layer, state.local, state.cached);

    // This shader serves any number of groups above one; a constant marks the depthwise case,
    // where a group is a single channel.
    if (l.group > 1)
        return layer.pass(
            state.main, local,
            {.shader = "convolutiondepthwise_group",
             .constants = {window.window(left, top), vk_blocks(uint32_t(l.group)), l.activation, window.is_depthwise()},
             .bindings = window.bindings(source),
             .words = {window.shapes(source), left, top, source.c, out.c, l.group},
             .global = out.texels(),
             .local = TarnVkSize{32, 32, groups_of(16, out.c)}});

    // The count of columns in the shader and in the global size must go together: an output 100
    // wide takes 13 steps by eights and 25 by fours, and a mismatch would leave columns out or
    // work them out twice.
    const bool by_eights = window.is_square(3, 1) && tarn_vk_vendor_id() == vk_vendor_nvidia;
    layer.pass(state.main, local,
               {.shader = by_eights ? "convolution_w8h1_push" : "convolution_w4h1_push",
                .constants = {window.window(left, top), l.activation, l.border_mode},
                .bindings = window.bindings(source),
                .words = {window.shapes(source), window.window(left, top), l.activation, source.c},
                .global = {groups_of(by_eights ? 8 : 4, out.w), out.h, out.slices()},
                .local = fitted_to_the_shape});
}
}

constexpr VulkanKernel vk_kernel_convolution =
    vulkan_kernel<on_vulkan, 0x256, 304>({pack_for_vulkan<ConvolutionLayer>, plan_padding});
}
