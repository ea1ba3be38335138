/*
 * Describes the pass that copies a tensor into another with a border around it.
 */
#include "ops/frame/vulkan/padding.h"

namespace ops {
VulkanPass padding_pass(const VulkanTensor& in, const VulkanTensor& padded, const Pads& pads, BorderMode mode,
                        float value, std::optional<TarnVkSize> local) {
    // The shape blocks count one item's channel blocks, while global spans all slices.
    return {.shader = "padding",
            .constants = {mode, value},
            .bindings = {in.read(), padded.written()},
            .words = {in.shape_block(in.blocks()), padded.shape_block(in.blocks()), in.n, pads.left, pads.top},
            .global = padded.texels(),
            .local = local};
}
}
