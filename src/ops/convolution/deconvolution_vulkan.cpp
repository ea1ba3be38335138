// Deconvolution on Vulkan: one pass over the output, with shaders of their own for the two common windows of stride 2.
#include "ops/convolution/deconvolution_layer.h"
#include "ops/convolution/window_vulkan.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct State {
    Word tag;
    uint32_t reserved[7];
    VulkanPipeline pipeline, unused;
    uint32_t reserved2, cached;
    TarnVkSize reserved3, local;

    void list(VulkanHandles each) { each(pipeline, unused); }
};
#pragma pack(pop)
static_assert(offsetof(State, pipeline) == 32 && offsetof(State, cached) == 52 && offsetof(State, local) == 68);

void on_vulkan(const VulkanLayer& layer, State& state) {
    const VulkanWindow<DeconvolutionLayer> window(layer);
    const DeconvolutionLayer& l = window.l;
    const VulkanTensor &in = window.in, &out = window.out;
    const VulkanWords parameters = {window.window(l.pad_left, l.pad_top), l.activation};
    layer.pass(state.pipeline, unless_cached(layer, state.local, state.cached),
               {.shader = window.is_square(3, 2)   ? "deconvolution_k3d1s2_w4h2c1"
                          : window.is_square(4, 2) ? "deconvolution_k4s2d1_w4h2c1"
                                                   : "deconvolution_w4h2c1",
                .constants = {parameters, l.group > 1, window.is_depthwise()},
                .bindings = window.bindings(in),
                .words = {window.shapes(in), parameters, in.c, out.c, l.group},
                .global = {groups_of(4, out.w), groups_of(2, out.h), out.slices()},
                .local = fitted_to_the_shape});
}
}

constexpr VulkanKernel vk_kernel_deconvolution =
    vulkan_kernel<on_vulkan, 0x345, 124>({pack_for_vulkan<DeconvolutionLayer>});
}
