// A copy of a tensor with a border around its planes, for the Vulkan records whose windows reach beyond their input.
//
//     layer.pass(state.padding, state.padding_local, padding_pass(in, padded, pads, mode, value, local));
#pragma once
#include "ops/frame/border_mode.h"
#include "ops/frame/pads.h"
#include "ops/frame/vulkan/kernel.h"

namespace ops {
VulkanPass padding_pass(const VulkanTensor& in, const VulkanTensor& padded, const Pads& pads, BorderMode mode,
                        float value, std::optional<TarnVkSize> local);
}
