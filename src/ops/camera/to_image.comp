// From three colour planes to a 4:2:0 image, by the rules of colour.h. An invocation converts 2 × 2 pixels, of which
// the last gives the chroma. Bytes count as 0 … 255, 16 bits as the real values that they stand for.
// shader rgb_to_nv21: f32 f16
// shader rgb_to_nv21_quant: u8 u16
// shader rgb_to_nv21_quant_from_f32: u8 FROM_FLOATS
// shader rgb_to_I420: f32 f16 PLANAR
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/frame/vulkan/quantised.glsl"

layout(push_constant) uniform Words {
    int w, h, blocks;
    bool blue_first;
#ifndef PLANAR
    bool u_first;
#endif
    QUANTISATION;
    int items, in_h, in_blocks;
};
#ifdef PLANAR
const bool u_first = true;
#endif
#ifdef FROM_FLOATS
INPUT_AS(f32, 0, source)
#else
INPUT(0, source)
#endif
OUTPUT(1, store)

const int no_chroma = 128, brightest = 255;

// Y, U and V.
Lanes converted(ivec3 at) {
    at.z *= in_blocks;
#if defined(TYPE_u8) && !defined(FROM_FLOATS)
    const ivec3 own = source(at, ivec2(w, h)).xyz, c = blue_first ? own.zyx : own;
    const ivec3 sum = c.r * ivec3(19595, -11056, 32768) + c.g * ivec3(38470, -21712, -27440) +          // Q16
                      c.b * ivec3(7471, 32768, -5328);
    return ivec4(min(((sum + (1 << 15)) >> 16) + ivec3(0, no_chroma, no_chroma), brightest), 0);
#else
#ifdef TYPE_u16
    const vec3 own = real(source(at, ivec2(w, h)), in_zero_point, in_scale).xyz;
#else
    const vec3 own = source(at, ivec2(w, h)).xyz;
#endif
    const vec3 c = blue_first ? own.zyx : own;
    precise vec3 sum = fma(c.rrr, vec3(0.299, -0.1687, 0.5), vec3(0, no_chroma, no_chroma));
    sum = fma(c.bbb, vec3(0.114, 0.5, -0.0813), fma(c.ggg, vec3(0.587, -0.3313, -0.4187), sum));
    const vec4 value = vec4(mix(vec3(0), min(sum, brightest), greaterThan(sum, vec3(0))), 0);     // NaN becomes 0
#ifdef TYPE_u16
    return stored(value, zero_point, scale);
#else
    return Lanes(trunc(value));
#endif
#endif
}

void main() {
    const ivec3 at = invocation();
    if (!is_within(ivec3(2 * at.xy, at.z), ivec3(w, h, items))) return;
    const Lanes last = converted(ivec3(min(2 * at.xy + 1, ivec2(w, h) - 1), at.z));
    for (int i = 0; i < 4; ++i) {
        const ivec3 pixel = ivec3(2 * at.xy + ivec2(i % 2, i / 2), at.z);
        if (is_within(pixel.xy, ivec2(w, h)))
            store(pixel, ivec2(w, h), Lanes(converted(pixel).x, u_first ? last.yz : last.zy, 0));
    }
}
