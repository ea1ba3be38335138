// What a Vulkan record adds to its pass when it also serves 8 and 16 bits (quantised.glsl).
#pragma once
#include "ops/frame/vulkan/kernel.h"

namespace ops {
inline VulkanWords quantisation_words(const VulkanTensor& in, const VulkanTensor& out) {
    return {in.zero_point, out.zero_point, in.scale, out.scale};
}

// Where each column has a record of its own.
inline std::string shader_for(const VulkanLayer& layer, const std::string& name) {
    return is_quantised(layer.type) ? name + "_quant" : name;
}
}
