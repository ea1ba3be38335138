// Convolution of a volume on Vulkan, after a pass that pads it where that is needed. Both are timed, by their names.
#include "engine/vulkan/context.h"
#include "engine/vulkan/timing.h"
#include "engine/vulkan/upload.h"
#include "ops/convolution/conv3d_layer.h"
#include "ops/convolution/window_vulkan.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// `plan_padding` settles `pads` and `padded_index`. `on_vulkan` reads them and keeps its scratch
// tensor, pipelines and local sizes here, and `add_times` looks up the pipelines again.
struct State {
    Word tag;
    uint32_t pads;                    // the layer has a border, or may get one with another input
    uint32_t padded_index;
    VulkanScratch padded;
    VulkanPipeline padding, main;
    TarnVkSize reserved, padding_local, reserved2, local;

    void list(VulkanHandles each) { each(padded, padding, main); }
};
#pragma pack(pop)
static_assert(offsetof(State, padding) == 20 && offsetof(State, padding_local) == 48 && offsetof(State, local) == 72);

void plan_padding(VulkanScratchPlan& plan) {
    const Conv3dLayer& l = plan.parameters<Conv3dLayer>();
    State& state = plan.state<State>();
    state.pads = may_have_border(l);
    // The scratch tensor is planned with the same shape and type that `on_vulkan` later asks for.
    // Without a border the index is not set here, and `on_vulkan` doesn't read it then.
    if (state.pads) state.padded_index = plan.take(with_pads(shape_of(plan.in()), pads_of(l)), plan.in().type);
}

// Groups are packed like dense layers of their own number of inputs.
void pack(Finishing& f) {
    if (!has_weights_to_pack(f)) return;
    if (is_quantised(f.in().type) && f.parameters<Conv3dLayer>().bias_term) settle_whole_bias(f);
    pack_weights(f.constants[0], WeightOrder::input_outside);
    // `on_vulkan` refuses weights that don't carry this mark.
    f.constants[0].layout = vk_tap_major_3d;
}

// The pipeline has to have its name before the dispatch is recorded.
void timed_pass(const VulkanLayer& layer, VulkanPipeline& pipeline, TarnVkSize& local, const char* name,
                VulkanPass pass) {
    // The first call runs nothing and leaves a pipeline to name; the second, with the same
    // arguments otherwise, runs it. `pass` is a copy, so the caller's stays as it was.
    pass.shader = name, pass.runs = false;
    layer.pass(pipeline, local, pass);
    tarn_vk_pipeline_time_as(pipeline.object, name);
    pass.runs = true;
    layer.pass(pipeline, local, pass);
}

VulkanWords volume_of(const VulkanTensor& t) { return {3, t.w, t.h, t.d, t.blocks(), t.plane()}; }

void require_sound(const Conv3dLayer& l, const VulkanTensor& in, const VulkanTensor& out) {
    // The group is tested first, as a remainder by 0 is undefined; `on_vulkan` also divides by it
    // after this check.
    require(l.group > 0 && in.c % uint32_t(l.group) == 0 && out.c % uint32_t(l.group) == 0, tarn_bad_argument);
    require(std::min({l.stride_d, l.stride_h, l.stride_w, l.dilation_d, l.dilation_h, l.dilation_w}) > 0,
            tarn_bad_argument);
    // The window is held against the padded input: with pads of 1 and 1, a window of 3 fits an
    // input of 1.
    require(window_fits(l, with_pads(in.shape(), pads_of(l))), tarn_bad_argument);
    require(BorderMode(l.pad_mode) <= BorderMode::replicate && in.n == out.n, tarn_bad_argument);
}

void on_vulkan(const VulkanLayer& layer, State& state) {
    const Conv3dLayer l = layer.parameters<Conv3dLayer>();
    const VulkanTensor in = layer.in(), out = layer.out();
    require_sound(l, in, out);
    const VulkanWeights constants(layer, {out.shape().c, in.shape().c / l.group, l.kernel_h, l.kernel_w, l.kernel_d}, 1,
                                  l.bias_term, l.activation);
    require(constant(layer.net, layer.layer, 0)->layout == vk_tap_major_3d, tarn_bad_argument);
    const bool is_constant = BorderMode(l.pad_mode) == BorderMode::constant;
    // Without a planned scratch tensor the main pass has to make the border itself, and it is
    // given one value for it, not a mode.
    require(state.pads || is_constant || !has_pads(l), tarn_bad_argument);
    const uint32_t border = border_word(l.pad_value, in.type);

    VulkanTensor source = in;
    VulkanWords pads = {l.pad_w_begin, l.pad_h_begin, l.pad_d_begin};
    // With images, a constant border is left to the main pass, which gets its value and pads.
    // Other borders, and tensors that aren't images, go through a pass of their own.
    if (state.pads && (!tarn_vk_uses_images() || !is_constant)) {
        source = layer.scratch(state.padded, state.padded_index, with_pads(in.shape(), pads_of(l)), in.type);
        timed_pass(layer, state.padding, state.padding_local, "pad3d",
                   {.shader = {},
                    .constants = {l.pad_mode, border},
                    .bindings = {in.read(), source.written()},
                    .words = {volume_of(in), volume_of(source), in.n, pads},
                    .global = source.texels(),
                    .local = by_eight_channels(in)});
        // The source begins with its border now, so the main pass mustn't move its window by the
        // pads again.
        pads = {0, 0, 0};
    }
    // The second constant marks a depthwise layer: 16 groups of 16 inputs and 16 outputs set it,
    // while 16 groups with 32 outputs set just the first.
    timed_pass(layer, state.main, state.local, "conv3d_w1h1d1",
               {.shader = {},
                .constants = {l.group > 1, uint32_t(l.group) == in.c && in.c == out.c,
                              constants.quantisations(in, out)},
                .bindings = constants.bindings(source, out),
                .words = {volume_of(source), volume_of(out), out.n, l.kernel_w, l.kernel_h, l.kernel_d, l.dilation_w,
                          l.dilation_h, l.dilation_d, l.stride_w, l.stride_h, l.stride_d, pads, l.bias_term,
                          l.activation, in.c, out.c, l.group, border},
                .global = out.texels(),
                .local = fitted_to_the_shape});
}

// The last input layer has run the whole net by now.
int add_times(TarnNet* net, uint32_t offset, uint32_t) {
    const State& state = *at<State>(net, offset);
    tarn_vk_kernel_time_report(state.padding.object, false);
    tarn_vk_kernel_time_report(state.main.object, false);
    return tarn_ok;
}
}

constexpr VulkanKernel vk_kernel_conv3d = [] {
    VulkanKernel kernel = vulkan_kernel<on_vulkan, 0x414, 116>({pack, plan_padding});
    // Takes the place of the run function that `vulkan_kernel` put in; recording stays with
    // `on_vulkan`.
    kernel.run = add_times;
    return kernel;
}();
}
