// Doubles a tensor, and adds a constant. An invocation computes COLUMNS texels of a row.
// shader twice_w1h1: f32 f16 COLUMNS=1
// shader twice_w2w4: f32 COLUMNS=8
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"

layout(constant_id = 3) const float addend = 0;
layout(push_constant) uniform Words { int w, h, slices; };
INPUT(0, source)
OUTPUT(1, store)

void main() {
    for (int i = 0; i < COLUMNS; ++i) {
        const ivec3 at = invocation() * ivec3(COLUMNS, 1, 1) + ivec3(i, 0, 0);
        if (is_within(at, ivec3(w, h, slices))) store(at, ivec2(w, h), 2 * source(at, ivec2(w, h)) + addend);
    }
}
