// Fills a rectangle in the planes of an image, as far as the image goes: the margin beside a tensor that is smaller
// than its memory. An invocation writes one texel.
// shader clear: image f32 f16
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"

layout(constant_id = 3) const float value = 0;
layout(push_constant) uniform Words { int left, top, w, h, slices, reserved; };
OUTPUT(1, store)

void main() {
    const ivec3 at = invocation() + ivec3(left, top, 0), size = imageSize(store_data);
    if (is_within(invocation(), ivec3(w, h, slices)) && is_within(at, size)) store(at, size.xy, vec4(value));
}
