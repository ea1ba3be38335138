// Copies a volume into the middle of a larger one, and fills its border. An invocation writes one texel.
// shader pad3d: f32 f16 u8 u16
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/frame/vulkan/border.glsl"

layout(constant_id = 3) const int border = constant;
#ifdef REAL
layout(constant_id = 4) const float border_value = 0;
#else
layout(constant_id = 4) const int border_value = 0;
#endif
layout(push_constant) uniform Words {
    int in_axes, in_w, in_h, in_depth, in_blocks, in_plane;
    int axes, w, h, depth, blocks, plane;
    int items, pad_left, pad_top, pad_front;
};
INPUT(0, source)
OUTPUT(1, store)

void main() {
    const ivec3 at = invocation(), size = ivec3(in_w, in_h, in_depth);
    if (!is_within(at, ivec3(w, h, depth * blocks * items))) return;
    ivec3 from = ivec3(at.xy, at.z % depth) - ivec3(pad_left, pad_top, pad_front);
    if (border != constant)
        for (int axis = 0; axis < 3; ++axis) from[axis] = mirrored(border, from[axis], size[axis]);
    Lanes value = Lanes(border_value);
    if (is_within(from, size)) value = source(ivec3(from.xy, at.z / depth * in_depth + from.z), size.xy);
    store(at, ivec2(w, h), value);
}
