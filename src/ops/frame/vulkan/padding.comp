// Copies a tensor into the middle of larger planes, and fills their border. An invocation writes one texel.
// shader padding: f32 f16
// shader padding_quant: u8 u16
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/frame/vulkan/border.glsl"

#ifdef REAL
layout(constant_id = 3) const int border = constant;
layout(constant_id = 4) const float border_value = 0;
layout(push_constant) uniform Words {
    int in_axes, in_w, in_h, in_blocks, in_plane;
    int axes, w, h, blocks, plane;
    int items, pad_left, pad_top;
};
#else
layout(push_constant) uniform Words {
    int in_w, in_h, in_blocks, in_plane;
    int w, h, blocks, plane;
    int items, pad_left, pad_top, border, border_value;
};
#endif
INPUT(0, source)
OUTPUT(1, store)

void main() {
    const ivec3 at = invocation();
    if (!is_within(at, ivec3(w, h, blocks * items))) return;
    ivec2 from = at.xy - ivec2(pad_left, pad_top);
    if (border != constant) from = ivec2(mirrored(border, from.x, in_w), mirrored(border, from.y, in_h));
    Lanes value = Lanes(border_value);
    if (is_within(from, ivec2(in_w, in_h))) value = source(ivec3(from, at.z), ivec2(in_w, in_h));
    store(at, ivec2(w, h), value);
}
