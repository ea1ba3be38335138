// What the Vulkan records of convolution and deconvolution have in common: their constants, and the words of their
// window.
#pragma once
#include "ops/frame/vulkan/padding.h"
#include "ops/frame/vulkan/weights.h"

namespace ops {
void settle_window_bias(Finishing& f, bool has_bias);     // zeros for a layer without one
void pack_window_weights(Finishing& f, int groups);
template <class Layer> void pack_for_vulkan(Finishing& f) {
    if (!has_weights_to_pack(f)) return;
    settle_window_bias(f, f.parameters<Layer>().bias_term);
    pack_window_weights(f, f.parameters<Layer>().group);
}

// Such a layer with its tensors checked and its constants on the device.
template <class Layer> struct VulkanWindow {
    explicit VulkanWindow(const VulkanLayer& layer) : l(layer.parameters<Layer>()), in(layer.in()), out(layer.out()) {
        require(layer.inputs() == 1 && in.d == 1 && out.d == 1, tarn_unsupported);    // more: weights as an input
        require(l.group > 0 && in.c % uint32_t(l.group) == 0 && out.c % uint32_t(l.group) == 0, tarn_bad_argument);
        require(std::min({l.pad_top, l.pad_left, l.pad_bottom, l.pad_right}) >= 0, tarn_bad_argument);
        require(std::min({l.stride_h, l.stride_w, l.dilation_h, l.dilation_w}) > 0, tarn_bad_argument);
        constants = {layer, {out.shape().c, in.shape().c / l.group, l.kernel_h, l.kernel_w}, l.group, l.bias_term != 0,
                     l.activation};
        require(!constants.is_flat(), tarn_no_room);
    }

    bool is_square(int kernel, int stride) const {
        return l.kernel_w == kernel && l.kernel_h == kernel && l.stride_w == stride && l.stride_h == stride &&
               l.dilation_w == 1 && l.dilation_h == 1;
    }
    bool is_depthwise() const { return uint32_t(l.group) == in.c && in.c == out.c; }

    std::vector<VulkanBinding> bindings(const VulkanTensor& source) const { return constants.bindings(source, out); }
    VulkanWords shapes(const VulkanTensor& source) const {
        return {source.shape_block(source.blocks()), out.shape_block(out.blocks()), out.n};
    }
    // Up to the bias.
    VulkanWords window(int32_t pad_left, int32_t pad_top) const {
        return {l.kernel_w, l.kernel_h, l.dilation_w, l.dilation_h, l.stride_w, l.stride_h,
                pad_left, pad_top, l.bias_term};
    }

    const Layer l;
    const VulkanTensor in, out;
    VulkanWeights constants;
};

// A layer's pad value as shaders take it: of whole types, the word's low bits are an element.
inline uint32_t border_word(float pad_value, DataType type) {
    const uint32_t mask = type == DataType::u8 ? UINT8_MAX : type == DataType::i16 ? UINT16_MAX : UINT32_MAX;
    return std::bit_cast<uint32_t>(pad_value) & mask;
}

// For states that have a flag beside a local size: without it, each preparation chooses afresh.
inline TarnVkSize& unless_cached(const VulkanLayer& layer, TarnVkSize& local, uint32_t cached) {
    if (!layer.recording && !cached) local = {0, 0, 0};
    return local;
}
}
