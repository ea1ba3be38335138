// Maps each element through a function. An invocation computes one texel.
// shader sigmoid: f32 f16 SIGMOID
// shader hardswish: f32 f16 HARDSWISH
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"

INPUT(0, source)
OUTPUT(1, store)

#if defined(SIGMOID)
layout(push_constant) uniform Words { int in_shape[5], axes, w, h, slices, plane; };
vec4 mapped(vec4 x) {
    const float far = 80;                  // beyond it e^x nears the largest float, which a device needn't divide by
    return 1 / (1 + exp(-clamp(x, -far, far)));
}
#elif defined(HARDSWISH)
layout(push_constant) uniform Words { int w, h, slices; };
vec4 mapped(vec4 x) { return x * clamp(x + 3, 0, 6) / 6; }
#endif

void main() {
    const ivec3 at = invocation();
    if (is_within(at, ivec3(w, h, slices))) store(at, ivec2(w, h), mapped(source(at, ivec2(w, h))));
}
