// A copy of a tensor with a border around its planes, for the Vulkan records whose windows reach beyond their input.
//
//     layer.pass(state.padding, state.padding_local, padding_pass(in, padded, pads, mode, value, local));
#pragma once
#include "ops/frame/border_mode.h"
#include "ops/frame/vulkan/kernel.h"

namespace ops {
// Those of a layer with a window, as its shape rule has settled them.
struct VulkanPads {
    template <class Layer>
    explicit VulkanPads(const Layer& l) : top(l.pad_top), left(l.pad_left), bottom(l.pad_bottom), right(l.pad_right) {}

    bool any() const { return top || left || bottom || right; }
    Shape around(Shape shape) const;                      // 2: negative, or too large to count
    VulkanTensor around(VulkanTensor tensor) const;       // without memory

    int32_t top, left, bottom, right;
};

VulkanPass padding_pass(const VulkanTensor& in, const VulkanTensor& padded, const VulkanPads& pads, BorderMode mode,
                        float value, std::optional<TarnVkSize> local);
}
