// Concat on Vulkan: a pass for each item of each source, each with a pipeline of its own.
#include "ops/frame/target.h"
#include "ops/frame/vulkan/quantised.h"
#include "ops/movement/concat_layer.h"

namespace ops {
namespace {
std::vector<VulkanTensor> sources_of(const VulkanLayer& layer) {
    std::vector<VulkanTensor> sources;
    for (uint32_t i = 0; i < layer.inputs(); ++i) sources.push_back(layer.in(i));
    if (appends_constant(layer.net, layer.layer)) {
        require(layer.constants() > 0, tarn_bad_argument);
        sources.push_back(layer.tensor(0, shape_of(*constant(layer.net, layer.layer, 0))));
    }
    return sources;
}

void on_vulkan(const VulkanLayer& layer, VulkanPartsState& state) {
    const ConcatLayer& l = layer.parameters<ConcatLayer>();
    const VulkanTensor out = layer.out();
    const std::vector<VulkanTensor> sources = sources_of(layer);
    require(l.axis >= 0 && l.axis < dimensions && layer.inputs() > 0, tarn_bad_argument);
    const int axis = joined_axis(layer.net, layer.layer);
    require(axis != dim_n && sources.size() * out.n <= state.most_passes, tarn_unsupported);
    const VulkanTensor slopes = layer.slopes(l.activation, out.c);

    VulkanPipeline* pipeline = state.pipelines;
    for (uint32_t item = 0; item < out.n; ++item) {
        Shape place = {0, 0, 0, 0, 0};                    // of the next source, in the item
        for (uint32_t i = 0; i < sources.size(); ++i) {
            const VulkanTensor& from = sources[i];
            const bool is_input = i < layer.inputs();
            Shape wanted = out.shape();
            wanted[axis] = std::min(from.shape()[axis], out.shape()[axis] - place[axis]);
            if (!is_input && from.n == 1) wanted.n = 1;   // one item of a constant serves all
            require(from.shape() == wanted, tarn_bad_argument);

            const uint32_t channel = item * out.blocks() * vk_lanes + uint32_t(place.c), shift = channel % vk_lanes;
            layer.pass(*pipeline++, state.locals[i],
                       {.shader = shader_for(layer, "concat"),
                        .constants = {l.axis, l.activation},
                        .bindings = {is_input ? from.read() : from.constant(), out.written(), out.written(),
                                     slopes.constant()},
                        .words = {from.w, from.h, from.d, vk_blocks(from.c + (is_input ? shift : 0)), from.plane(),
                                  out.w, out.h, out.d, out.blocks(), out.plane(), from.blocks() * (item % from.n),
                                  channel, quantisation_words(from, out), from.c, place.w, place.h, place.d},
                        .global = {out.w, out.h, out.d * vk_blocks(shift + out.c)},
                        .local = fitted_to_the_shape});
            place[axis] += wanted[axis];
        }
    }
}

// The constant is a tensor, even when it has one pixel.
void adapt(Finishing& f) {
    if (appends_constant(f.net, f.layer)) f.constants[0].layout = TarnLayout::nchw;
}
}

constexpr VulkanKernel vk_kernel_concat = vulkan_kernel<on_vulkan, 0x25b, 164>({adapt});
constexpr VulkanKernel vk_kernel_concat_quant = vulkan_kernel<on_vulkan, 0x427, 164>({adapt});
}
