// The one pass of the Vulkan records that give elements other places (rearrange.comp).
//
// Whoever names a rule makes sure that it leads to no place outside the input.
#pragma once
#include "ops/frame/vulkan/quantised.h"
#include "ops/movement/axis_order.h"

namespace ops {
struct VulkanMove {
    std::string shader;
    VulkanWords constants = {};
    VulkanWords words;                            // the rule's own; both shapes and the quantisation follow
    std::optional<TarnVkSize> local = TarnVkSize{32, 32, 32};
};
VulkanPass move_pass(const VulkanTensor& in, const VulkanTensor& out, const VulkanMove& move);
inline void move_on_vulkan(const VulkanLayer& layer, VulkanState& state, const VulkanMove& move) {
    layer.pass(state, move_pass(layer.in(), layer.out(), move));
}

// The first six words of most rules.
inline VulkanWords both_extents(const VulkanTensor& in, const VulkanTensor& out) {
    return {in.w, in.h, in.blocks(), out.w, out.h, out.blocks()};
}

// Three bits for each dimension of the output, which name one of the input. Throws as checked_sources() does.
uint32_t order_word(const VulkanLayer& layer, const AxisOrder& order, size_t axes);
}
