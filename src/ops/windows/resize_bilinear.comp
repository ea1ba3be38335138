// Resize: an invocation computes one texel from the four samples around it, or from eight where the input has a depth.
// shader resizeBilinear: f32 f16
// shader resizeBilinear_quant: u8 u16
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/frame/vulkan/quantised.glsl"

layout(constant_id = 3) const int half_pixel = 0;
layout(push_constant) uniform Words {
    int in_w, in_h, in_d, in_channels, in_plane;
    int w, h, d, channels, plane;
    float step_x, step_y, step_z;                         // in the input, from one output to the next
    QUANTISATION;
    int items;
};
INPUT(0, source)
OUTPUT(1, store)

vec4 value_at(int x, int y, int slice) {
    return real(source(ivec3(x, y, slice), ivec2(in_w, in_h)), in_zero_point, in_scale);
}

vec4 between(vec4 first, vec4 second, float weight) { return first + weight * (second - first); }

vec4 in_slice(int slice, ivec2 first, ivec2 second, vec2 weight) {
    const vec4 above = between(value_at(first.x, first.y, slice), value_at(second.x, first.y, slice), weight.x);
    const vec4 below = between(value_at(first.x, second.y, slice), value_at(second.x, second.y, slice), weight.x);
    return between(above, below, weight.y);
}

void main() {
    const ivec3 at = invocation();
    if (!is_within(at, ivec3(w, h, items * blocks_of(channels) * d))) return;
    const vec3 own = vec3(at.xy, at.z % d), steps = vec3(step_x, step_y, step_z);
    const vec3 place = half_pixel != 0 ? (own + 0.5) * steps - 0.5 : own * steps, weight = place - floor(place);
    const ivec3 low = ivec3(floor(place)), last = ivec3(in_w, in_h, in_d) - 1;
    const ivec3 first = clamp(low, ivec3(0), last), second = clamp(low + 1, ivec3(0), last);
    const int front = at.z / d * in_d;
    vec4 value = in_slice(front + first.z, first.xy, second.xy, weight.xy);
    if (in_d > 1) value = between(value, in_slice(front + second.z, first.xy, second.xy, weight.xy), weight.z);
    store(at, ivec2(w, h), stored(value, zero_point, scale));
}
