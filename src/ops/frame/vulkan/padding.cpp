#include "ops/frame/vulkan/padding.h"

namespace ops {
Shape VulkanPads::around(Shape shape) const {
    const int64_t height = int64_t{shape.h} + top + bottom, width = int64_t{shape.w} + left + right;
    require(std::min({top, left, bottom, right}) >= 0 && std::max(height, width) <= INT32_MAX, tarn_bad_argument);
    shape.h = int32_t(height), shape.w = int32_t(width);
    return shape;
}

VulkanTensor VulkanPads::around(VulkanTensor tensor) const {
    const Shape shape = around(tensor.shape());
    tensor.memory = nullptr;
    tensor.h = uint32_t(shape.h), tensor.w = uint32_t(shape.w);
    return tensor;
}

VulkanPass padding_pass(const VulkanTensor& in, const VulkanTensor& padded, const VulkanPads& pads, BorderMode mode,
                        float value, std::optional<TarnVkSize> local) {
    return {.shader = "padding",
            .constants = {mode, value},
            .bindings = {in.read(), padded.written()},
            .words = {in.shape_block(in.blocks()), padded.shape_block(in.blocks()), in.n, pads.left, pads.top},
            .global = padded.texels(),
            .local = local};
}
}
