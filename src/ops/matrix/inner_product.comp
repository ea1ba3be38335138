// Inner product. An invocation computes one texel of the output: from a whole item, or from one row of four channels.
// shader innerproduct: f32 f16
// shader innerproduct_2d: f32 f16 FLAT_WEIGHTS
// shader innerproduct_quant: u8 u16 INPUT_OUTSIDE LONG_SUMS
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"

layout(constant_id = 9) const int bias_term = 0;
layout(constant_id = 10) const int activation = 0;
layout(constant_id = 13) const bool per_row = false;
layout(push_constant) uniform Words {
    int in_axes, in_w, in_h, in_blocks, in_plane;
    int axes, w, h, blocks, plane, items;
#ifndef REAL
    int in_zero, weight_zero, bias_zero, out_zero;
    float in_scale, weight_scale, bias_scale, out_scale;
#endif
    int in_channels, outputs;                             // outputs: of an item, or of a row
};
#include "ops/frame/vulkan/weighted.glsl"

Lanes sample_at(ivec3 at) {
#ifdef REAL
    return source(at, ivec2(in_w, in_h));
#else
    return source(at, ivec2(in_w, in_h)) - in_zero;
#endif
}

Lanes start_of(int block) { return bias_term != 0 ? BY_CHANNEL(bias, block) : Lanes(0); }

// For four outputs that follow one another.
vec4 totals_of_item(int item, int block) {
    Sums sums = sums_from(start_of(block));
    for (int from = 0; from < in_blocks; ++from)
        for (int place = 0; place < in_plane; ++place) {
            const Cell cell = cell_at(ivec3(from, block, place), ivec2(in_blocks, blocks_of(outputs)));
            const Lanes value = sample_at(ivec3(place % in_w, place / in_w, item * in_blocks + from));
            add(sums, times(cell, value, used_lanes(from, in_channels)));
        }
    return total(sums);
}

vec4 totals_of_rows(ivec3 at) {
    const int block = at.x / 4, lane = at.x % 4;
    Sums sums = sums_from(Lanes(start_of(block)[lane]));
    for (int from = 0; from < blocks_of(in_w); ++from) {
        const Cell cell = cell_at(ivec3(from, block, 0), ivec2(blocks_of(in_w), blocks_of(outputs)));
        [[unroll]] for (int i = 0; i < 4; ++i)
            if (4 * from + i < in_w) add(sums, cell.of_input[i][lane] * sample_at(ivec3(4 * from + i, at.yz)));
    }
    return total(sums);
}

void main() {
    const ivec3 at = invocation();
    if (!is_within(at, ivec3(w, h, blocks * items))) return;
    const int item = at.z / blocks, block = at.z % blocks;
    vec4 totals;
    if (per_row) totals = totals_of_rows(at);
    else if (plane == 1) totals = totals_of_item(item, block);
    else                                                  // the lanes lie a plane apart among the outputs
        for (int lane = 0; lane < 4; ++lane) {
            const int own = min((4 * block + lane) * plane + at.y * w + at.x, outputs - 1);
            totals[lane] = totals_of_item(item, own / 4)[own % 4];
        }
    store(at, ivec2(w, h), finished(totals, block));
}
