// Where the largest value of a row lies, or with SMALLEST the smallest along the channels. Of equal ones the first
// counts. An invocation writes one texel. A variant's type is the input's; INDICES names another one for the output.
// shader argmax: f32 f16 u8 u16
// shader argmax_to_i32: f32 f16 INDICES=i32 TO_INTS
// shader argmax_to_f32: f16 INDICES=f32
// shader argmin: f32 f16 u8 u16 SMALLEST
// shader argmin_to_i32: f32 f16 SMALLEST INDICES=i32 TO_INTS
// shader argmin_to_f32: f16 SMALLEST INDICES=f32
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"

const float lowest = -3.4028234e38;
layout(push_constant) uniform Words {
    int axis, in_w, in_h, in_blocks, w, h, blocks;
    int items, channels, depth, out_zero;
    float out_scale;
};
#ifndef INDICES
#define INDICES TYPE
#endif
INPUT(0, source)
OUTPUT_AS(INDICES, 1, store)

// Whole numbers are in the order of what they stand for.
vec4 sample_at(ivec3 at) { return vec4(source(at, ivec2(in_w, in_h))); }

#ifdef SMALLEST
ivec4 find(ivec3 at) {
    float least = -lowest;
    int index = 0;
    for (int block = 0; block < in_blocks; ++block) {
        const vec4 values = sample_at(ivec3(at.xy, slice_of(at.z / depth, block, at.z % depth, in_blocks, depth)));
        for (int lane = 0; lane < 4; ++lane)
            if (4 * block + lane < channels && values[lane] < least) least = values[lane], index = 4 * block + lane;
    }
    return ivec4(index);
}
#else
// NaN takes the index, but doesn't become the value to beat.
ivec4 find(ivec3 at) {
    vec4 most = vec4(lowest);
    ivec4 index = ivec4(0);
    for (int x = 0; x < in_w; ++x) {
        const vec4 values = sample_at(ivec3(x, at.yz));
        index = mix(ivec4(x), index, greaterThanEqual(most, values));
        most = mix(most, values, greaterThan(values, most));
    }
    return index;
}
#endif

void main() {
    const ivec3 at = invocation();
    if (!is_within(at, ivec3(w, h, items * blocks * depth))) return;
#ifdef TO_INTS
    store(at, ivec2(w, h), find(at));
#else
    store(at, ivec2(w, h), stored(vec4(find(at)), out_zero, out_scale));
#endif
}
