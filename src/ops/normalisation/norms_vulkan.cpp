// The four norms on Vulkan: work groups take the statistics into scratch tensors of floats; a last pass applies them.
#include <algorithm>
#include <cstdio>

#include "engine/vulkan/context.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/normalisation/norm_layers.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Each norm has a plan function that reserves its scratch tensors and leaves their indices in the
// state, and a pass function that builds a Norm and records the passes. The Norm checks the shapes
// and fetches constants and scratch by those indices, so both functions have to work from the same
// shape of statistics. Passes that take statistics run over the texels of the tensor they fill,
// and the last runs over those of the output. The group norm needs four passes instead of two,
// because it writes the squares to a tensor of their own.
struct InstanceState {
    Word tag;
    VulkanPipeline take, apply;
    uint8_t reserved[16];
    VulkanScratch means, unused, variances;
    uint8_t reserved2[64];
    TarnVkSize take_local, apply_local;
    uint8_t reserved3[40];
    uint32_t means_index, reserved4, variances_index;

    void list(VulkanHandles each) { each(take, apply, means, unused, variances); }
};
struct TwoPasses {
    Word tag;
    VulkanPipeline take, apply;
    VulkanScratch means, variances;

    void list(VulkanHandles each) { each(take, apply, means, variances); }
};
struct MadState : TwoPasses {
    TarnVkSize reserved[2], take_local, apply_local;
    uint32_t means_index, variances_index;
};
struct LayerState : TwoPasses {
    uint32_t means_index, variances_index;
    TarnVkSize take_local, apply_local;
};
struct GroupState {
    Word tag;
    VulkanPipeline take_means, square, take_variances, apply;
    VulkanScratch means, squares, variances;
    TarnVkSize reserved[4], means_local, square_local, variances_local, apply_local;
    uint32_t means_index, squares_index, variances_index;

    void list(VulkanHandles each) { each(take_means, square, take_variances, apply, means, squares, variances); }
};
#pragma pack(pop)
static_assert(offsetof(InstanceState, means) == 36 && offsetof(InstanceState, take_local) == 124 &&
              offsetof(InstanceState, means_index) == 188);

// Shaders find their share of the work by their group's number, so no stored size may stand in for the one asked for.
TarnVkSize& afresh(TarnVkSize& local) { return local = {0, 0, 0}; }

// Reserves two tensors of one shape; the Norm finds them again through the indices left in the
// state.
template <class State> void plan_statistics(VulkanScratchPlan& plan, const Shape& shape) {
    plan.state<State>().means_index = plan.take(shape, DataType::f32);
    plan.state<State>().variances_index = plan.take(shape, DataType::f32);
}

// A norm with its tensors checked and its constants on the device.
struct Norm {
    // `times` and `plus` begin as copies of the input so that words() can list a zero point and
    // scale for them in every norm; mad_passes alone replaces them.
    Norm(const VulkanLayer& layer, auto& state, const Shape& statistics, bool affine, uint32_t activation)
        : in(layer.in()), out(layer.out()), times(in), plus(in) {
        require(in.shape() == out.shape(), tarn_bad_argument);
        // In a quantised layer the scales and shifts stay floats; otherwise they take the layer's
        // own type.
        const DataType factors = is_quantised(layer.type) ? DataType::f32 : layer.type;
        // The list of bindings is the same with or without scales and shifts, so something has to
        // fill their places when there are none.
        scales = affine ? layer.vector(0, in.c, factors) : layer.nothing(factors);
        shifts = affine ? layer.vector(1, in.c, factors) : layer.nothing(factors);
        slopes = layer.slopes(activation, in.c);
        means = layer.scratch(state.means, state.means_index, statistics, DataType::f32);
        variances = layer.scratch(state.variances, state.variances_index, statistics, DataType::f32);
    }

    // As norm_words.glsl lists them. `second` is what the pass writes, `own` what differs from norm to norm.
    VulkanWords words(const VulkanTensor& second, const VulkanWords& own) const {
        return {in.planes(in.blocks()), second.planes(out.blocks()), own, in.c, in.d, in.zero_point, in.scale,
                out.zero_point, out.scale, times.zero_point, times.scale, plus.zero_point, plus.scale};
    }
    std::vector<VulkanBinding> for_taking() const { return {in.read(), means.written(), variances.written()}; }
    std::vector<VulkanBinding> for_applying() const {
        return {in.read(),         means.read(),  variances.read(), scales.constant(),
                shifts.constant(), out.written(), slopes.constant()};
    }
    VulkanPass for_each_texel(const char* shader, VulkanWords constants, std::vector<VulkanBinding> bindings,
                              VulkanWords words) const {
        return {shader, constants, bindings, words, out.texels(), by_eight_channels(out)};
    }
    // The factors become floats before they are multiplied, so a large input can't overflow an
    // integer.
    float samples() const { return float(in.plane()) * float(in.d); }         // of a channel

    VulkanTensor in, out, times, plus, scales, shifts, slopes, means, variances;
};

// The instance norms.

Shape of_channels(const Shape& in) { return {in.n, in.c}; }

// The shape has to be the one that instance_passes and mad_passes give their Norm, so all three
// take it from of_channels.
template <class State> void plan_channels(VulkanScratchPlan& plan) {
    plan_statistics<State>(plan, of_channels(shape_of(plan.in())));
}

// Returns the words of both passes.
VulkanWords take_of_channels(const VulkanLayer& layer, auto& state, const Norm& norm, float epsilon) {
    constexpr uint32_t widest = 16;
    const uint32_t across = std::min(norm.in.w, widest);
    // The second word is the reciprocal of the sample count, so that a sum can be averaged by
    // multiplying: a plane of 10 × 10 with depth 1 gives 1/100.
    const VulkanWords words = norm.words(norm.out, {norm.out.n, 1 / norm.samples(), epsilon});
    // The local size follows the input but stays within the device's limit. With 256 invocations
    // allowed, an input 64 wide and 64 high gets 16 × 16, and one 4 wide and 100 high gets 4 × 64.
    layer.pass(state.take, afresh(state.take_local),
               {.shader = "instancenorm_reduce",
                .bindings = norm.for_taking(),
                .words = words,
                .global = norm.means.texels(),
                .local = TarnVkSize{across, std::min(norm.in.h, tarn_vk_max_invocations() / across), 1}});
    return words;
}

void instance_passes(const VulkanLayer& layer, InstanceState& state) {
    const InstanceNormLayer l = layer.parameters<InstanceNormLayer>();
    const Norm norm(layer, state, of_channels(layer.in().shape()), l.affine == scaled_and_shifted, l.activation);
    const VulkanWords words = take_of_channels(layer, state, norm, l.epsilon);
    layer.pass(state.apply, state.apply_local,
               norm.for_each_texel("instancenorm", {l.activation, l.affine}, norm.for_applying(), words));
}

void mad_passes(const VulkanLayer& layer, MadState& state) {
    const InstanceNormMadLayer l = layer.parameters<InstanceNormMadLayer>();
    require(l.variant == 0, tarn_bad_argument);
    Norm norm(layer, state, of_channels(layer.in().shape()), l.affine == scaled_and_shifted, l.activation);
    // Has to come before take_of_channels, which builds the words for both passes from these
    // tensors' zero points and scales.
    norm.times = layer.in(1), norm.plus = layer.in(2);
    require(norm.times.shape() == norm.in.shape() && norm.plus.shape() == norm.in.shape(), tarn_bad_argument);
    std::vector<VulkanBinding> bindings = norm.for_applying();
    // The two extra inputs go straight after the first, which makes the order in, times, plus,
    // means, variances and then the rest as before.
    bindings.insert(bindings.begin() + 1, {norm.times.read(), norm.plus.read()});
    const VulkanWords words = take_of_channels(layer, state, norm, l.epsilon);
    layer.pass(state.apply, state.apply_local,
               norm.for_each_texel("mad_in", {l.activation, l.affine}, bindings, words));
}

// The group norm.

void vk_groupnorm_plan_scratch(VulkanScratchPlan& plan) {
    const Shape in = shape_of(plan.in());
    // The number of groups hasn't been checked yet when the plan is made, so it is held between 1
    // and the channel count: 0 plans for 1. group_passes turns such a layer down later.
    plan_statistics<GroupState>(plan, {in.n, std::clamp(+plan.parameters<GroupNormLayer>().groups, 1, in.c)});
    // The squares need one value per element, hence the input's full shape.
    plan.state<GroupState>().squares_index = plan.take(in, DataType::f32);
}

void group_passes(const VulkanLayer& layer, GroupState& state) {
    constexpr TarnVkSize taking_group = {8, 8, 1};
    const GroupNormLayer l = layer.parameters<GroupNormLayer>();
    const Shape in = layer.in().shape();
    require(l.groups > 0 && in.c % l.groups == 0, tarn_bad_argument);
    // Each group must fill whole blocks of vk_lanes channels, or two groups would share a block.
    // If vk_lanes is 4, 32 channels in 4 groups pass with 8 each, but in 16 groups they fail with
    // 2 each.
    if (uint32_t(in.c / l.groups) % vk_lanes) {
        std::puts("Unsupported channel size");
        throw Fault(tarn_no_backend);
    }
    const Norm norm(layer, state, {in.n, l.groups}, l.affine == scaled_and_shifted, l.activation);
    const VulkanTensor squares = layer.scratch(state.squares, state.squares_index, in, DataType::f32);
    // The average runs over all the group's channels: 8 channels of 10 × 10 at depth 1 give 1/800.
    const VulkanWords words =
        norm.words(norm.out, {in.n, 1 / (norm.samples() * float(in.c / l.groups)), l.epsilon, l.groups});
    // Serves both averaging passes. The type is that of the tensor read, since the input has the
    // layer's type while the squares are floats.
    const auto means_of = [&](const char* shader, const VulkanTensor& from, const VulkanTensor& to) -> VulkanPass {
        return {shader, {}, {from.read(), to.written()}, words, to.texels(), taking_group, true, from.type};
    };
    // The order is fixed, as each pass reads what an earlier one wrote: the squares need the
    // means, the variances need the squares, and the last pass needs both means and variances.
    layer.pass(state.take_means, afresh(state.means_local), means_of("groupnorm_reduce_mean", norm.in, norm.means));
    layer.pass(state.square, state.square_local,
               norm.for_each_texel("groupnorm_sub_mean_square", {},
                                   {norm.in.read(), norm.means.read(), squares.written()}, words));
    layer.pass(state.take_variances, afresh(state.variances_local),
               means_of("groupnorm_reduce_square", squares, norm.variances));
    layer.pass(state.apply, state.apply_local,
               norm.for_each_texel("groupnorm", {l.activation, l.affine}, norm.for_applying(), words));
}

// The layer norm.

Shape of_rows_or_items(const Shape& in, const LayerNormLayer& l) {
    // One value for a whole item, or one for each row, with the width reduced to 1 and the other
    // dimensions kept.
    return l.whole_item ? Shape{in.n} : Shape{in.n, in.c, in.h, 1, in.d};
}

void plan_rows_or_items(VulkanScratchPlan& plan) {
    plan_statistics<LayerState>(plan, of_rows_or_items(shape_of(plan.in()), plan.parameters<LayerNormLayer>()));
}

void layer_passes(const VulkanLayer& layer, LayerState& state) {
    const LayerNormLayer l = layer.parameters<LayerNormLayer>();
    // `affine` is simply true, because this layer has no such field and always brings its scales
    // and shifts.
    const Norm norm(layer, state, of_rows_or_items(layer.in().shape(), l), true, l.activation);
    const VulkanTensor &in = norm.in, &out = norm.out;
    // The reciprocal counts what one mean covers: 8 channels of 10 × 10 at depth 1 give 1/800 for
    // an item, but 1/10 for a row.
    const VulkanWords constants = {l.whole_item != 0, l.activation},
                      own = {l.epsilon, in.n, 1 / (l.whole_item ? norm.samples() * float(in.c) : float(in.w))};
    const TarnVkSize row = {tarn_vk_max_invocations(), 1, 1};
    // The words describe the means as the tensor written, unlike in the instance norm, where both
    // passes share words made for the output.
    layer.pass(state.take, afresh(state.take_local),
               {"layernorm_step0", constants, norm.for_taking(), norm.words(norm.means, own),
                norm.means.texels(), row});
    // The bindings are listed by hand because this shader takes the output before the constants,
    // while for_applying puts it between the shifts and the slopes.
    layer.pass(state.apply, state.apply_local,
               {.shader = "layernorm_step1",
                .constants = constants,
                .bindings = {in.read(), norm.means.read(), norm.variances.read(), out.written(), norm.scales.constant(),
                             norm.shifts.constant(), norm.slopes.constant()},
                .words = norm.words(out, own),
                .global = out.texels(),
                .local = row});
}
}

// Each kernel pairs its passes with a plan for the same state type; a plan for another state would
// write the indices where the passes don't look for them.
constexpr VulkanKernel vk_kernel_instancenorm =
    vulkan_kernel<instance_passes, 0x344, 244>({.plan_scratch = plan_channels<InstanceState>});
constexpr VulkanKernel vk_kernel_instancenorm_mad =
    vulkan_kernel<mad_passes, 0x409, 236>({.plan_scratch = plan_channels<MadState>});
constexpr VulkanKernel vk_kernel_groupnorm =
    vulkan_kernel<group_passes, 0x39f, 244>({.plan_scratch = vk_groupnorm_plan_scratch});
constexpr VulkanKernel vk_kernel_layernorm =
    vulkan_kernel<layer_passes, 0x441, 76>({.plan_scratch = plan_rows_or_items});
}
