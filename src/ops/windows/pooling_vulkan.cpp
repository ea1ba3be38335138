// Pooling on Vulkan: one pass over the input or its padded copy, or two over a whole plane. Whole numbers take one.
#include "ops/frame/vulkan/padding.h"
#include "ops/frame/vulkan/quantised.h"
#include "ops/windows/pooling_layer.h"
#include "ops/windows/windows.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Records pooling passes for Vulkan, through on_vulkan or, for quantised numbers, through
// quantised_on_vulkan. Both first ask takes_whole_plane(), which checks the layer and may mark it
// as global for good. on_vulkan then folds a plane in two passes, or runs windows over the input
// or a padded copy; the scratch tensors for this are planned separately, and the state carries
// their indices from the plan to the passes. The quantised route binds the input itself and uses
// no scratch.
struct State {
    Word tag;
    VulkanScratch padded, folded;     // folded: the plane's rows, into one
    VulkanPipeline padding, rows, main;
    uint32_t padded_index, folded_index;
    uint32_t reserved[3];
    TarnVkSize padding_local, local;

    // Lists the handles alone; the indices and local sizes are plain numbers.
    void list(VulkanHandles each) { each(padded, folded, padding, rows, main); }
};
#pragma pack(pop)
static_assert(sizeof(State) == 88);

void vk_pooling_reserve_scratch(VulkanScratchPlan& plan) {
    const PoolingLayer& l = plan.parameters<PoolingLayer>();
    State& state = plan.state<State>();
    Shape shape = shape_of(plan.in());
    // A layer whose pads follow from its shape reserves a copy as well, even if its stored pads
    // are 0.
    if (has_pads(l) || PadMode(l.pad_type) == PadMode::same)
        state.padded_index = plan.take(with_pads(shape, pads_of(l)), plan.in().type);
    shape.h = 1;
    // Reserved for every layer, because the choice of the route is made elsewhere, in
    // takes_whole_plane().
    state.folded_index = plan.take(shape, plan.in().type);
}

void whole_plane(const VulkanLayer& layer, State& state, const VulkanTensor& in, const VulkanTensor& out) {
    const uint32_t kind = layer.parameters<PoolingLayer>().method;
    require(out.plane() == 1, tarn_bad_argument);
    Shape one_row = in.shape();
    one_row.h = 1;
    // A plane 7 wide and 5 high becomes a row of 7 and then one value. The second pass reads what
    // the first has written, so their order is fixed, and it is still given the shape of the input
    // rather than that of the row.
    const VulkanTensor folded = layer.scratch(state.folded, state.folded_index, one_row, in.type);
    layer.pass(state.rows, state.local,
               {.shader = "pooling_global_rows",
                .constants = kind,
                .bindings = {in.read(), folded.written()},
                .words = {in.shape_block(in.blocks()), in.shape_block(in.blocks()), in.n},
                .global = folded.texels()});
    layer.pass(state.main, state.local,
               {.shader = "pooling_global_cols",
                .constants = kind,
                .bindings = {folded.read(), out.written()},
                .words = {in.shape_block(in.blocks()), out.shape_block(out.blocks()), in.n},
                .global = out.texels()});
}

void windows(const VulkanLayer& layer, State& state, const VulkanTensor& in, const VulkanTensor& out) {
    const PoolingLayer l = layer.parameters<PoolingLayer>();
    const Pads pads = pads_of(l);
    VulkanTensor source = in;
    if (has_pads(l)) {
        // The copy has to be filled before the window pass reads it. Its border is the pad value
        // for maxima too; the bounds worked out below tell the shader where the samples lie.
        source = layer.scratch(state.padded, state.padded_index, with_pads(in.shape(), pads), in.type);
        layer.pass(state.padding, state.padding_local,
                   padding_pass(in, source, pads, BorderMode::constant, l.pad_value, fitted_to_the_shape));
    }
    // Before a recording, the shape rule has made sure that they can be worked out.
    const PoolPads counted = layer.recording ? tarn_pooling_effective_pads(layer.net, layer.layer) : PoolPads{};
    // Bounds are in the coordinates of the copy, each end one past the last sample. With a left
    // pad of 1 and 8 columns the samples run from 1 to before 9, and borders of 1 widen the
    // counted range to 0 up to before 10.
    const int32_t right = pads.left + in.shape().w, bottom = pads.top + in.shape().h;
    layer.pass(state.main, state.local,
               {.shader = "pooling",
                .constants = {l.method, l.window_w, l.window_h, l.stride_w, l.stride_h, 0, 0},
                .bindings = {source.read(), out.written()},
                .words = {source.shape_block(source.slices()), out.shape_block(out.slices()), l.window_w, l.window_h,
                          pads.left, pads.top, right, bottom, pads.left - counted.border_left,
                          pads.top - counted.border_top, right + counted.border_right, bottom + counted.border_bottom},
                .global = out.texels()});
}

// Checks the layer. The local size is that of its state.
bool takes_whole_plane(const VulkanLayer& layer, const TarnVkSize& local) {
    // Held by reference, because the flag set below has to reach the stored layer.
    PoolingLayer& l = layer.parameters<PoolingLayer>();
    const VulkanTensor in = layer.in(), out = layer.out();
    require(layer.outputs() == 1 && in.d == 1 && out.d == 1, tarn_unsupported);       // more: the places of the largest
    require(PoolKind(l.method) <= PoolKind::average && l.window_h > 0 && l.window_w > 0, tarn_bad_argument);
    require(l.stride_h >= 0 && l.stride_w >= 0, tarn_bad_argument);
    const bool padded = has_pads(l);
    // The flag stays, so only the model's own shapes may set it: not those of a small input in a block's earlier life.
    const bool first_time = !layer.recording && local.volume() == 0;
    if (first_time && !padded && in.shape().w == l.window_w && in.shape().h == l.window_h) l.global = 1;
    // A global layer with pads still runs as windows, as the whole-plane shaders are given no
    // pads.
    return l.global && !padded;
}

// The checks are part of the condition, so they come before either route. Both routes use
// state.main and state.local, so a layer has to keep to one of them from call to call.
void on_vulkan(const VulkanLayer& layer, State& state) {
    (takes_whole_plane(layer, state.local) ? whole_plane : windows)(layer, state, layer.in(), layer.out());
}

void quantised_on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const bool global = takes_whole_plane(layer, state.local);
    const PoolingLayer l = layer.parameters<PoolingLayer>();
    const VulkanTensor in = layer.in(), out = layer.out();
    const VulkanWords sides = {in.shape_block(in.slices()), out.shape_block(out.slices()), quantisation_words(in, out)};
    // Starts out as the global pass. The window case replaces the shader, constants and words,
    // while the bindings and the global size serve both.
    VulkanPass pass = {.shader = "pooling_global_quant",
                       .constants = l.method,
                       .bindings = {in.read(), out.written()},
                       .words = sides,
                       .global = out.texels()};
    if (global) {
        constexpr TarnVkSize team = {16, 16, 1};          // flat, so that each slice has a group of its own
        require(out.plane() == 1, tarn_bad_argument);
        // A local size kept from before that doesn't fit this group is cleared, so the pass
        // doesn't go on with it.
        if (!state.local.fits(team)) state.local = {0, 0, 0};
        pass.local = team;
    } else {
        const PoolPads counted = layer.recording ? tarn_pooling_effective_pads(layer.net, layer.layer) : PoolPads{};
        pass.shader = "pooling_quant";
        pass.constants = {l.method, l.window_w, l.window_h, l.stride_w, l.stride_h, 0, 0};
        // No copy is read here, so the bounds are in the input's own coordinates: 8 columns with
        // borders of 1 count from −1 to before 9.
        pass.words = {sides, l.window_w, l.window_h, l.pad_left, l.pad_top, -counted.border_left, -counted.border_top,
                      in.shape().w + counted.border_right, in.shape().h + counted.border_bottom};
    }
    layer.pass(state, pass);
}
}

// The plan belongs to this kernel because whole_plane() and windows() look up their scratch by its
// indices; the quantised kernel has none to look up.
constexpr VulkanKernel vk_kernel_pooling =
    vulkan_kernel<on_vulkan, 0x258, sizeof(State)>({.plan_scratch = vk_pooling_reserve_scratch});
constexpr VulkanKernel vk_kernel_pooling_quant = vulkan_kernel<quantised_on_vulkan, 0x420, 100>();
}
