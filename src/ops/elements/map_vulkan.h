// The one pass of the Vulkan records that map each element through a function (map.comp).
#pragma once
#include "ops/frame/vulkan/quantised.h"

namespace ops {
struct VulkanMap {
    std::string shader;
    VulkanWords constants = {};
    VulkanWords words;                            // its own; the quantisation and the shape follow
    std::vector<uint32_t> by_channel = {};        // the layer's constants that it binds: floats, whatever the data are
};
// The first three words of most.
inline VulkanWords map_extents(const VulkanTensor& out) { return {out.w, out.h, out.slices()}; }

void map_on_vulkan(const VulkanLayer& layer, VulkanPipeline& pipeline, TarnVkSize& local, const VulkanTensor& in,
                   const VulkanMap& map);
inline void map_on_vulkan(const VulkanLayer& layer, VulkanState& state, const VulkanMap& map) {
    map_on_vulkan(layer, state.pipeline, state.local, layer.in(), map);
}
}
