/*
 * Copies float weights and tensor planes into the orders that shaders read, and brings tensors
 * back. The weight packers take their source in order through TarnVkWeightShape::each and work out
 * a target place for each value; tensor copies go row by row through each_row, with separate
 * strides for the two sides. put and value_of hide whether an element is a float or a half, so one
 * template body serves both.
 */
#include "engine/vulkan/repack.h"

#include <cstring>
#include <iterator>
#include <type_traits>

#include "engine/vulkan/halves.h"

namespace {
constexpr ptrdiff_t lanes = vk_lanes;

void put(float& place, float value) { place = value; }
void put(uint16_t& place, float value) { place = tarn_vk_f32_to_f16(value); }
float value_of(float stored) { return stored; }
float value_of(uint16_t stored) { return tarn_vk_f16_to_f32(stored); }

// Calls visit(c, y) for each row.
template <class Visit> void each_row(const TarnVkPlanes& planes, Visit visit) {
    // Without this a negative width would turn into a huge size_t in tarn_vk_copy_planes. A height
    // or channel count below 1 just ends the loops.
    if (planes.w < 1) return;
    for (ptrdiff_t c = 0; c < planes.c; ++c)
        for (ptrdiff_t y = 0; y < planes.h; ++y) visit(c, y);
}
ptrdiff_t planar_row(const TarnVkStrides& strides, ptrdiff_t c, ptrdiff_t y) {
    return c * strides.plane + y * strides.row;
}
// Here a plane holds a whole block. Channel 6 is lane 2 of block 1, so its row begins at plane + y
// * row + 2, and its next element lies four further on.
ptrdiff_t blocked_row(const TarnVkStrides& strides, ptrdiff_t c, ptrdiff_t y) {
    return planar_row(strides, c / lanes, y) + c % lanes;
}

constexpr size_t kernel_side = 3, tile_side = 4;

// Row `row` of G times three values.
float transformed(size_t row, float a, float b, float c) {
    // The values 1, 2, 3 become 1, 3, 1, 3.
    const float rows[tile_side] = {a, (a + b + c) / 2, (a - b + c) / 2, c};
    return rows[row];
}
}

// With 8 outputs and 4 inputs, output 5, input 2 and tap 1 go to ((1 * 2 + 1) * 4 + 2) * 4 + 1 =
// 57.
template <class Element> void tarn_vk_pack_tap_major(Element* to, const float* from, const TarnVkWeightShape& shape) {
    shape.each([&](size_t place, size_t o, size_t i, size_t tap) {
        put(to[shape.by_tap(o, i, tap, shape.dense_row())], from[place]);
    });
}

template <class Element> void tarn_vk_pack_grouped(Element* to, const float* from, const TarnVkWeightShape& shape) {
    shape.each([&](size_t place, size_t o, size_t i, size_t tap) {
        put(to[shape.by_tap(o, i, tap, size_t(shape.inputs))], from[place]);
    });
}

template <class Element> void tarn_vk_pack_block_major(Element* to, const float* from, const TarnVkWeightShape& shape) {
    shape.each([&](size_t place, size_t o, size_t i, size_t tap) {
        const size_t cell = (o / vk_lanes * shape.input_blocks() + i / vk_lanes) * shape.taps() + tap;
        // Within a cell, output 1 and input 2 go to 2 * 4 + 1 = 9 for floats, but to 1 * 4 + 2 = 6
        // for halves.
        const size_t outer = std::is_same_v<Element, float> ? i : o, inner = std::is_same_v<Element, float> ? o : i;
        put(to[(cell * vk_lanes + outer % vk_lanes) * vk_lanes + inner % vk_lanes], from[place]);
    });
}

template <class Element> void tarn_vk_winograd_kernel(Element* to, const float* from, int32_t inputs, int32_t outputs) {
    if (inputs < 1 || outputs < 1) return;
    constexpr float zeros[kernel_side * kernel_side] = {};
    // Only inputs are rounded up: 5 inputs and 3 outputs give rows of 8 and planes of 24, so `to`
    // needs 16 * 24 = 384 elements.
    const size_t row = size_t{vk_lanes} * vk_blocks(uint32_t(inputs)), plane = row * size_t(outputs);
    for (size_t place = 0; place < plane; ++place) {
        const size_t o = place / row, i = place % row;
        // Inputs past the last real one read a kernel of zeros, so the filled-up places are
        // written too and `to` needn't be cleared first.
        const float* const g = i < size_t(inputs) ? from + (o * size_t(inputs) + i) * std::size(zeros) : zeros;
        for (size_t y = 0; y < tile_side; ++y) {
            // The transform runs in two passes: column(x) is row y of G times column x of the
            // kernel, and the three results are then combined by row x of G, which multiplies by
            // Gᵀ from the right.
            const auto column = [&](size_t x) {
                return transformed(y, g[x], g[kernel_side + x], g[2 * kernel_side + x]);
            };
            for (size_t x = 0; x < tile_side; ++x)
                put(to[(y * tile_side + x) * plane + place], transformed(x, column(0), column(1), column(2)));
        }
    }
}

// Lanes without a channel aren't written: with 6 channels, lanes 2 and 3 of the second block keep
// what `to` held.
template <class Element> void tarn_vk_pack_slices(Element* to, const float* from, const TarnVkPlanes& planes) {
    each_row(planes, [&](ptrdiff_t c, ptrdiff_t y) {
        for (ptrdiff_t x = 0; x < planes.w; ++x)
            put(to[blocked_row(planes.to, c, y) + x * lanes], from[planar_row(planes.from, c, y) + x]);
    });
}

template <class Element> void tarn_vk_unpack_slices(float* to, const Element* from, const TarnVkPlanes& planes) {
    each_row(planes, [&](ptrdiff_t c, ptrdiff_t y) {
        for (ptrdiff_t x = 0; x < planes.w; ++x)
            to[planar_row(planes.to, c, y) + x] = value_of(from[blocked_row(planes.from, c, y) + x * lanes]);
    });
}

float* tarn_vk_copy_planes(float* to, const float* from, const TarnVkPlanes& planes) {
    each_row(planes, [&](ptrdiff_t c, ptrdiff_t y) {
        std::memmove(to + planar_row(planes.to, c, y), from + planar_row(planes.from, c, y),
                     size_t(planes.w) * sizeof(float));
    });
    return to;
}

#define INSTANTIATE(Element) \
    template void tarn_vk_pack_tap_major(Element*, const float*, const TarnVkWeightShape&); \
    template void tarn_vk_pack_grouped(Element*, const float*, const TarnVkWeightShape&); \
    template void tarn_vk_pack_block_major(Element*, const float*, const TarnVkWeightShape&); \
    template void tarn_vk_winograd_kernel(Element*, const float*, int32_t, int32_t); \
    template void tarn_vk_pack_slices(Element*, const float*, const TarnVkPlanes&); \
    template void tarn_vk_unpack_slices(float*, const Element*, const TarnVkPlanes&);
// The templates are defined in this file, so other files can link only the element types listed
// here.
INSTANTIATE(float)
INSTANTIATE(uint16_t)
