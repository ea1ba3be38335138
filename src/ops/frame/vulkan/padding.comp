// Copies a tensor into the middle of larger planes, and fills their border. An invocation writes one texel.
// shader padding: f32 f16
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"

const int constant = 0, symmetric = 2, replicate = 3;                 // ops/frame/border_mode.h
layout(constant_id = 3) const int border = constant;
layout(constant_id = 4) const float border_value = 0;
layout(push_constant) uniform Words {
    int in_axes, in_w, in_h, in_blocks, in_plane;
    int axes, w, h, blocks, plane;
    int items, pad_left, pad_top;
};
INPUT(0, source)
OUTPUT(1, store)

// The sample that stands for number i. Both mirrors are the same on either side of 0.
int mirrored(int i, int size) {
    if (border == replicate || size == 1) return clamp(i, 0, size - 1);
    const int twice = border == symmetric ? 1 : 0;                    // the sample at the edge
    const int period = 2 * (size - 1 + twice), place = (i < 0 ? -i - twice : i) % period;
    return place < size ? place : period - twice - place;
}

void main() {
    const ivec3 at = invocation();
    if (!is_within(at, ivec3(w, h, blocks * items))) return;
    ivec2 from = at.xy - ivec2(pad_left, pad_top);
    if (border != constant) from = ivec2(mirrored(from.x, in_w), mirrored(from.y, in_h));
    Lanes value = Lanes(border_value);
    if (is_within(from, ivec2(in_w, in_h))) value = source(ivec3(from, at.z), ivec2(in_w, in_h));
    store(at, ivec2(w, h), value);
}
