/*
 * Builds the pass that the Vulkan movers share, with the rule's words first, then both shapes and
 * the quantisation, and packs an axis order into one word.
 */
#include "ops/movement/rearrange_vulkan.h"

namespace ops {
VulkanPass move_pass(const VulkanTensor& in, const VulkanTensor& out, const VulkanMove& move) {
    const auto shape = [](const VulkanTensor& t) { return VulkanWords{t.n, t.c, t.h, t.w, t.d}; };
    return {.shader = move.shader,
            .constants = move.constants,
            .bindings = {in.read(), out.written()},
            .words = {move.words, shape(in), shape(out), quantisation_words(in, out)},
            .global = out.texels(),
            .local = move.local};
}

uint32_t order_word(const VulkanLayer& layer, const AxisOrder& order, size_t axes) {
    constexpr size_t bits = 3;
    const AxisSources from = checked_sources(order, axes, layer.in().shape(), layer.out().shape());
    uint32_t word = 0;
    // Sources 0, 2, 3, 1, 4 give 0 + 16 + 192 + 512 + 16384 = 17104.
    for (size_t k = 0; k < from.size(); ++k) word |= uint32_t(from[k]) << bits * k;
    return word;
}
}
