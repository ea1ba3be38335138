// Brings weights and tensors into the order in which shaders read them: four channels side by side.
//
//     std::vector<float> packed(shape.dense_size());                     // zeros: places without a source stay
//     tarn_vk_pack_tap_major(packed.data(), weights, shape);
//
// Each comes for floats and for halves (uint16_t), and writes nothing when a count is below 1.
#pragma once
#include <cstddef>

#include "engine/vulkan/size.h"

// Weights arrive by output channel, input channel (of its group), row and column.
struct TarnVkWeightShape {
    int32_t kernel_w, kernel_h, inputs, outputs;

    size_t taps() const { return size_t(kernel_w) * size_t(kernel_h); }
    size_t input_blocks() const { return vk_blocks(uint32_t(inputs)); }
    size_t output_blocks() const { return vk_blocks(uint32_t(outputs)); }

    // By tap, block of outputs and input; the outputs of a block are lanes. Dense layers round their inputs up to whole
    // blocks, grouped ones don't.
    size_t by_tap(size_t o, size_t i, size_t tap, size_t row) const {
        return ((tap * output_blocks() + o / vk_lanes) * row + i) * vk_lanes + o % vk_lanes;
    }
    size_t dense_row() const { return input_blocks() * vk_lanes; }
    size_t dense_size() const { return taps() * output_blocks() * dense_row() * vk_lanes; }
    size_t grouped_size() const { return taps() * output_blocks() * size_t(inputs) * vk_lanes; }

    // Calls visit(place in the source, o, i, tap).
    template <class Visit> void each(Visit&& visit) const {
        if (kernel_w < 1 || kernel_h < 1 || inputs < 1 || outputs < 1) return;
        size_t place = 0;
        for (size_t o = 0; o < size_t(outputs); ++o)
            for (size_t i = 0; i < size_t(inputs); ++i)
                for (size_t tap = 0; tap < taps(); ++tap) visit(place++, o, i, tap);
    }
};

template <class Element> void tarn_vk_pack_tap_major(Element* to, const float* from, const TarnVkWeightShape& shape);
template <class Element> void tarn_vk_pack_grouped(Element* to, const float* from, const TarnVkWeightShape& shape);
// Cells of 4 × 4 by block of outputs, block of inputs and tap. A cell of floats has the input outside, one of halves
// the output.
template <class Element> void tarn_vk_pack_block_major(Element* to, const float* from, const TarnVkWeightShape& shape);
// G g Gᵀ of Winograd's F(2 × 2, 3 × 3): 16 planes with a row for each output, its inputs filled up to whole blocks.
template <class Element> void tarn_vk_winograd_kernel(Element* to, const float* from, int32_t inputs, int32_t outputs);

// In elements. A plane holds one channel, or a block of them.
struct TarnVkStrides {
    ptrdiff_t row, plane;
};
struct TarnVkPlanes {
    int32_t w, h, c;
    TarnVkStrides to, from;
};
template <class Element> void tarn_vk_pack_slices(Element* to, const float* from, const TarnVkPlanes& planes);
template <class Element> void tarn_vk_unpack_slices(float* to, const Element* from, const TarnVkPlanes& planes);
float* tarn_vk_copy_planes(float* to, const float* from, const TarnVkPlanes& planes);         // returns `to`

// Calls visit(planar, blocked) with the two places of each element of dense channels of `plane` elements.
template <class Visit> void each_blocked_element(size_t plane, size_t channels, Visit&& visit) {
    for (size_t c = 0; c < channels; ++c)
        for (size_t i = 0; i < plane; ++i) visit(c * plane + i, (c / vk_lanes * plane + i) * vk_lanes + c % vk_lanes);
}
