// Reduction. Along the channels an invocation computes one texel; along H, W or both a work group does.
// shader reduction: f32
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/frame/vulkan/group.glsl"

const int mean = 0, largest = 5, smallest = 6;            // and 1, the sum
layout(constant_id = 3) const int operation = mean;
layout(constant_id = 4) const bool along_c = false;
layout(constant_id = 5) const bool along_h = false;
layout(constant_id = 6) const bool along_w = false;
layout(push_constant) uniform Words { int in_w, in_h, in_blocks, channels, depth, items; };
INPUT(0, source)
OUTPUT(1, store)

int kind() { return operation == largest ? by_largest : operation == smallest ? by_smallest : by_sum; }
vec4 result(vec4 all, int count) { return operation == mean ? all / count : all; }

void reduce_channels(ivec3 at) {
    const ivec2 size = ivec2(in_w, in_h);
    if (!is_within(at, ivec3(size, items * depth))) return;
    vec4 all = neutral(kind());
    for (int block = 0; block < in_blocks; ++block) {
        const vec4 value = source(ivec3(at.xy, slice_of(at.z / depth, block, at.z % depth, in_blocks, depth)), size);
        all = combined(all, mix(neutral(kind()), value, used_lanes(block, channels)), kind());
    }
    store(at, size, result(of_lanes(all, kind()), channels));
}

void reduce_places(ivec3 at) {
    const ivec2 extent = ivec2(along_w ? in_w : 1, along_h ? in_h : 1), size = ivec2(in_w, in_h);
    vec4 own = neutral(kind());
    for (int i = member(); i < extent.x * extent.y; i += members)
        own = combined(own, source(at + ivec3(i % extent.x, i / extent.x, 0), size), kind());
    const vec4 all = of_group(own, kind());
    if (member() == 0) store(at, size / extent, result(all, extent.x * extent.y));
}

void main() {
    if (along_c) reduce_channels(invocation());
    else reduce_places(ivec3(gl_WorkGroupID));
}
