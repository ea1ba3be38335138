// From a 4:2:0 image to three colour planes, by the rules of colour.h. An invocation converts 2 × 2 pixels. Bytes count
// as 0 … 255, 16 bits as the real values that they stand for.
// shader nv21_to_rgb: f32 f16
// shader nv21_to_rgb_from_u8: f32 f16 FROM_BYTES
// shader nv21_to_rgb_quant: u8 u16
// shader I420_to_rgb: f32 f16 u8 u16 PLANAR
// shader I420_to_rgb_from_u8: f32 f16 PLANAR FROM_BYTES
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/frame/vulkan/quantised.glsl"

#ifdef PLANAR
layout(constant_id = 3) const bool blue_first = false;
const bool u_first = true, stacked = false;
#else
layout(constant_id = 3) const bool u_first = false;
layout(constant_id = 4) const bool blue_first = false;
layout(constant_id = 5) const bool stacked = false;       // pairs of chroma lie in rows below the luma, in lane 0
#endif
layout(push_constant) uniform Words { int w, h, blocks; QUANTISATION; int items, in_h, in_blocks; };
#ifdef FROM_BYTES
INPUT_AS(u8, 0, source)
#else
INPUT(0, source)
#endif
OUTPUT(1, store)

const int no_chroma = 128;

Lanes colour_of(Lanes yuv) {
#ifdef TYPE_u8
    const ivec3 from_u = ivec3(0, -22544, 116130), from_v = ivec3(91881, -46793, 0);          // Q16
    const ivec3 added = (from_u * (yuv.y - no_chroma) + from_v * (yuv.z - no_chroma) + (1 << 15)) >> 16;
    return ivec4(clamp(yuv.x + added, 0, largest), 0);
#else
    const vec3 from_u = vec3(0, -0.34414, 1.772), from_v = vec3(1.402, -0.71414, 0);
    const vec4 value = real(yuv, in_zero_point, in_scale);
    const vec3 added = from_u * (value.y - no_chroma) + from_v * (value.z - no_chroma);
    return stored(vec4(value.x + added, 0), zero_point, scale);
#endif
}

Lanes texel(ivec2 pixel, int item) { return Lanes(source(ivec3(pixel, item * in_blocks), ivec2(w, in_h))); }

void main() {
    const ivec3 at = invocation();
    for (int i = 0; i < 4; ++i) {
        const ivec2 pixel = 2 * at.xy + ivec2(i % 2, i / 2);
        if (!is_within(ivec3(pixel, at.z), ivec3(w, h, items))) continue;
        Lanes yuv = texel(pixel, at.z);
        if (stacked) {
            const ivec2 quad = min(at.xy, ivec2(w, h) / 2 - 1), pair = ivec2(2 * quad.x, h + quad.y);
            yuv.y = texel(pair, at.z).x, yuv.z = texel(pair + ivec2(1, 0), at.z).x;
        }
        const Lanes colour = colour_of(u_first ? yuv : yuv.xzyw);
        store(ivec3(pixel, at.z), ivec2(w, h), blue_first ? colour.zyxw : colour);
    }
}
