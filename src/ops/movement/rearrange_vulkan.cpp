#include "ops/movement/rearrange_vulkan.h"

#include <utility>

#include "ops/frame/shape_rules.h"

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

uint32_t order_word(const VulkanLayer& layer, const std::array<uint32_t, dimensions>& order, size_t axes) {
    constexpr int bits = 3;
    const auto dimension = [&](size_t axis) { return axes == 5 ? volume_axes[axis] : Dimension(axis); };
    std::array from = {dim_n, dim_c, dim_h, dim_w, dim_d};
    std::array<bool, dimensions> named = {};
    require(axes >= 4, tarn_bad_argument);
    for (size_t k = 0; k < axes; ++k) {
        require(order[k] < axes && !std::exchange(named[order[k]], true), tarn_bad_argument);
        from[dimension(k)] = dimension(order[k]);
    }
    const Shape in = layer.in().shape(), out = layer.out().shape();
    uint32_t word = 0;
    for (int k = 0; k < dimensions; ++k) {
        require(out[k] == in[from[size_t(k)]], tarn_bad_argument);
        word |= uint32_t(from[size_t(k)]) << bits * k;
    }
    return word;
}
}
