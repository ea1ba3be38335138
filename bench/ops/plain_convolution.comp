// What the engine's convolution is measured against: 3 × 3 with a border of zeros, one texel for each invocation.
// shader plain_convolution: f32
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"

layout(push_constant) uniform Words { int w, h, blocks; };
INPUT(0, source)
OUTPUT(1, store)
INPUT(2, weights)

void main() {
    const ivec3 at = invocation();
    if (!is_within(at, ivec3(w, h, blocks))) return;
    vec4 sum = vec4(0);
    for (int tap = 0; tap < 9; ++tap) {
        const ivec2 from = at.xy + ivec2(tap % 3, tap / 3) - 1;
        if (!is_within(from, ivec2(w, h))) continue;
        for (int block = 0; block < blocks; ++block) {
            const vec4 value = source(ivec3(from, block), ivec2(w, h));
            for (int i = 0; i < 4; ++i)
                sum += value[i] * weights(ivec3(4 * block + i, at.z, tap), ivec2(4 * blocks, blocks));
        }
    }
    store(at, ivec2(w, h), sum);
}
