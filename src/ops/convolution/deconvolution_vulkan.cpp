// Deconvolution on Vulkan: one pass over the output, with shaders of their own for the two common windows of stride 2.
#include "engine/vulkan/context.h"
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

    // Both pipelines are handed over, although on_vulkan records its pass with the first alone.
    void list(VulkanHandles each) { each(pipeline, unused); }
};
#pragma pack(pop)
static_assert(offsetof(State, pipeline) == 32 && offsetof(State, cached) == 52 && offsetof(State, local) == 68);

// Quantised output has a shader of its own for the window of 4 alone, so a quantised window of 3
// with stride 2 takes the general one.
const char* shader_for(const VulkanWindow<DeconvolutionLayer>& window) {
    if (is_quantised(window.out.type))
        return window.is_square(4, 2) ? "deconvolution_quant_k4s2d1_w4h2c1" : "deconvolution_quant_w4h2c1";
    if (window.is_square(3, 2)) return "deconvolution_k3d1s2_w4h2c1";
    return window.is_square(4, 2) ? "deconvolution_k4s2d1_w4h2c1" : "deconvolution_w4h2c1";
}

// Serves both records and tells them apart by the layer's type. Only the left and top pads go to
// the shader; those at the bottom and right show just in the output's size.
void on_vulkan(const VulkanLayer& layer, State& state) {
    const VulkanWindow<DeconvolutionLayer> window(layer);
    const DeconvolutionLayer& l = window.l;
    const VulkanTensor &in = window.in, &out = window.out;
    const VulkanWords parameters = {window.window(l.pad_left, l.pad_top), l.activation};
    VulkanWords dot_product, quantisations;
    // For other types both lists stay empty.
    if (is_quantised(layer.type)) {
        dot_product = tarn_vk_has_integer_dot_product() != 0;
        quantisations = window.constants.quantisations(in, out);
    }
    // The window's words go in twice, as constants of the pipeline and as words of the pass. The
    // output is split by 4 columns, 2 rows and 1 slice, the numbers that end the shaders' names,
    // so a shader with another block needs other divisors here.
    layer.pass(state.pipeline, unless_cached(layer, state.local, state.cached),
               {.shader = shader_for(window),
                .constants = {parameters, dot_product, l.group > 1, window.is_depthwise()},
                .bindings = window.bindings(in),
                .words = {window.shapes(in), parameters, quantisations, in.c, out.c, l.group},
                .global = {groups_of(4, out.w), groups_of(2, out.h), out.slices()},
                .local = fitted_to_the_shape});
}
}

constexpr VulkanKernel vk_kernel_deconvolution =
    vulkan_kernel<on_vulkan, 0x345, 124>({pack_for_vulkan<DeconvolutionLayer>});
// The taps that reach an output differ from place to place, so its bias can't hold the input's zero point.
constexpr VulkanKernel vk_kernel_deconvolution_quant =
    vulkan_kernel<on_vulkan, 0x443, 124>({pack_for_vulkan<DeconvolutionLayer>});
}
