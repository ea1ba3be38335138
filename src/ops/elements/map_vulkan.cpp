/*
 * Records the single pass that maps an input to an output of the same shape. The input is bound
 * first, then the vectors the map asks for, then the output, so the output's binding number grows
 * with by_channel and the shader must match.
 */
#include "ops/elements/map_vulkan.h"

namespace ops {
void map_on_vulkan(const VulkanLayer& layer, VulkanPipeline& pipeline, TarnVkSize& local, const VulkanTensor& in,
                   const VulkanMap& map) {
    const VulkanTensor out = layer.out();
    require(in.shape() == out.shape(), tarn_bad_argument);
    std::vector<VulkanBinding> bindings = {in.read()};
    for (const uint32_t i : map.by_channel) bindings.push_back(layer.vector(i, out.c, DataType::f32).constant());
    bindings.push_back(out.written());
    layer.pass(pipeline, local,
               {.shader = map.shader,
                .constants = map.constants,
                .bindings = bindings,
                .words = {map.words, quantisation_words(in, out), out.n, out.blocks(), out.d},
                .global = out.texels()});
}
}
