// The one pass of the Vulkan records that map each element through a function (map.comp).
#pragma once
#include "ops/frame/vulkan/kernel.h"

namespace ops {
// The words are those of its shader. The output's shape is checked here.
inline void map_on_vulkan(const VulkanLayer& layer, VulkanState& state, const char* shader, VulkanWords words) {
    const VulkanTensor in = layer.in(), out = layer.out();
    require(in.shape() == out.shape(), tarn_bad_argument);
    layer.pass(state,
               {.shader = shader, .bindings = {in.read(), out.written()}, .words = words, .global = out.texels()});
}
}
