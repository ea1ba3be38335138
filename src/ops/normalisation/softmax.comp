// Softmax. The invocation at the start of a line along the axis computes all of that line; the others rest.
// shader softmax: f32 f16
// shader softmax_quant: u8 u16
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"

const int along_c = 1, along_h = 2, along_w = 3;          // and 4, the depth
const float lowest = -3.4028234e38;
layout(constant_id = 3) const int axis = along_c;
layout(push_constant) uniform Words {
    int in_axes, in_w, in_h, channels, in_plane;
    int axes, w, h, blocks, plane;
#ifndef REAL
    int in_zero, out_zero;
    float in_scale, out_scale;
#endif
    int items, depth;
};
#ifdef REAL
const int out_zero = 0;
const float in_scale = 1, out_scale = 1;
#endif
INPUT(0, source)
OUTPUT(1, store)

// Whole numbers are scaled only as differences, which are exact.
vec4 sample_at(ivec3 at) { return vec4(source(at, ivec2(w, h))); }
vec4 raised(ivec3 at, vec4 largest) { return exp((sample_at(at) - largest) * in_scale); }

// Along the channels, all lanes belong to one line, but for the spare ones.
vec4 in_line(vec4 value, int i, float otherwise) {
    return axis == along_c ? mix(vec4(otherwise), value, used_lanes(i, channels)) : value;
}

void main() {
    const ivec3 at = invocation(), part = split_slice(at.z, blocks, depth);
    const ivec2 size = ivec2(w, h);
    const int place = axis == along_c ? part.y : axis == along_h ? at.y : axis == along_w ? at.x : part.z;
    const int count = axis == along_c ? blocks : axis == along_h ? h : axis == along_w ? w : depth;
    const ivec3 next = axis == along_h ? ivec3(0, 1, 0) : axis == along_w ? ivec3(1, 0, 0)
                                                                         : ivec3(0, 0, axis == along_c ? depth : 1);
    if (!is_within(at, ivec3(size, items * blocks * depth)) || place != 0) return;

    vec4 largest = vec4(lowest), sum = vec4(0);
    for (int i = 0; i < count; ++i) largest = max(largest, in_line(sample_at(at + i * next), i, lowest));
    if (axis == along_c) largest = vec4(max(max(largest.x, largest.y), max(largest.z, largest.w)));
    for (int i = 0; i < count; ++i) sum += in_line(raised(at + i * next, largest), i, 0);
    if (axis == along_c) sum = vec4(sum.x + sum.y + sum.z + sum.w);
    for (int i = 0; i < count; ++i)
        store(at + i * next, size, stored(raised(at + i * next, largest) / sum, out_zero, out_scale));
}
