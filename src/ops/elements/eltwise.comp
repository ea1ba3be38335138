// Combines two tensors. An invocation computes one texel. An operand of one item, depth or pixel serves all; one of
// fewer channels serves several neighbours with each.
// shader eltwise: f32 f16
// shader eltwise_quant: u8 u16
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/frame/vulkan/quantised.glsl"

const int sum = 1, maximum = 2, product = 3, minimum = 4, difference = 5;     // and 6, the quotient
layout(constant_id = 3) const int operation = sum;
layout(constant_id = 4) const int activation = 0;
layout(constant_id = 5) const bool repeats_channels = false;
layout(push_constant) uniform Words {
    int axes, a_w, a_h, a_slices, a_plane;
    int b_w, b_h, b_slices, b_plane;
    int w, h, slices, plane, reserved[2];
    int a_zero_point, b_zero_point, zero_point;
    float a_scale, b_scale, scale;
    int a_channels, b_channels, channels, b_depth, depth;
};
INPUT(0, first)
INPUT(1, second)
OUTPUT(2, store)
REAL_INPUT(3, slopes)
#include "ops/frame/vulkan/activation.glsl"

// The operand's lanes for the output's pixel, and its item, block and depth.
#define OPERAND(name, source, size, own_slices, own_channels, own_depth) \
    Lanes name(ivec2 pixel, ivec3 part) { \
        const int blocks = blocks_of(own_channels), item = own_slices > blocks * own_depth ? part.x : 0; \
        const int first_slice = slice_of(item, 0, min(part.z, own_depth - 1), blocks, own_depth); \
        const ivec3 start = ivec3(min(pixel, size - 1), first_slice); \
        if (!repeats_channels) return source(start + ivec3(0, 0, part.y * own_depth), size); \
        const ivec4 channel = min(channels_of(part.y), channels - 1) / (channels / own_channels); \
        Lanes value; \
        for (int i = 0; i < 4; ++i) \
            value[i] = source(start + ivec3(0, 0, channel[i] / 4 * own_depth), size)[channel[i] % 4]; \
        return value; \
    }
OPERAND(operand_a, first, ivec2(a_w, a_h), a_slices, a_channels, depth)
OPERAND(operand_b, second, ivec2(b_w, b_h), b_slices, b_channels, b_depth)

vec4 combined(vec4 a, vec4 b) {
    switch (operation) {
    case sum: return a + b;
    case maximum: return max(a, b);
    case product: return a * b;
    case minimum: return min(a, b);
    case difference: return a - b;
    default: return a / b;
    }
}

void main() {
    const ivec3 at = invocation();
    if (!is_within(at, ivec3(w, h, slices))) return;
    const ivec3 part = split_slice(at.z, blocks_of(channels), depth);
    const vec4 a = real(operand_a(at.xy, part), a_zero_point, a_scale);
    const vec4 b = real(operand_b(at.xy, part), b_zero_point, b_scale);
    store(at, ivec2(w, h), stored(activated(activation, combined(a, b), part.y), zero_point, scale));
}
