// Pooling of 8 and 16 bits. An invocation folds one window of a block of channels; a whole plane has a work group.
// shader pooling_quant: u8 u16
// shader pooling_global_quant: u8 u16 GLOBAL
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/frame/vulkan/quantised.glsl"

const int largest_value = 0;                              // PoolKind; else the mean
layout(constant_id = 3) const int kind = largest_value;
layout(push_constant) uniform Words {
    int in_axes, in_w, in_h, in_slices, in_plane;
    int axes, w, h, slices, plane;
    QUANTISATION;
#ifndef GLOBAL
    ivec2 window, pads;                                   // the pads before the input
    ivec2 counted_from, counted_to;                       // the places that a mean counts, from the input's corner
#endif
};
INPUT(0, source)
OUTPUT(1, store)

// In steps of the input, from its zero point.
vec4 nothing() { return vec4(kind == largest_value ? -largest : 0); }
vec4 folded(vec4 first, vec4 second) { return kind == largest_value ? max(first, second) : first + second; }
vec4 steps_at(ivec3 at) { return vec4(source(at, ivec2(in_w, in_h)) - in_zero_point); }
void finish(ivec3 at, vec4 total, int counted) {
    store(at, ivec2(w, h), stored((kind == largest_value ? total : total / counted) * in_scale, zero_point, scale));
}

#ifdef GLOBAL
#include "ops/frame/vulkan/group.glsl"

void main() {
    const int slice = int(gl_WorkGroupID.z);
    vec4 total = nothing();
    for (int i = member(); i < in_plane; i += members)
        total = folded(total, steps_at(ivec3(i % in_w, i / in_w, slice)));
    total = of_group(total, kind == largest_value ? by_largest : by_sum);
    if (member() == 0) finish(ivec3(0, 0, slice), total, in_plane);
}

#else
layout(constant_id = 6) const int stride_w = 1;
layout(constant_id = 7) const int stride_h = 1;

void main() {
    const ivec3 at = invocation();
    if (!is_within(at, ivec3(w, h, slices))) return;
    const ivec2 from = at.xy * ivec2(stride_w, stride_h) - pads, to = from + window;
    const ivec2 counted = max(min(to, counted_to) - max(from, counted_from), 1);
    vec4 total = nothing();
    for (int y = max(from.y, 0); y < min(to.y, in_h); ++y)
        for (int x = max(from.x, 0); x < min(to.x, in_w); ++x) total = folded(total, steps_at(ivec3(x, y, at.z)));
    finish(at, total, counted.x * counted.y);
}
#endif
