// x · factor + bias, with one pair for each channel or for each element. An invocation computes one texel.
// shader scale: f32 f16 u8 u16
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/frame/vulkan/quantised.glsl"

layout(constant_id = 3) const int activation = 0;
layout(push_constant) uniform Words {
    int in_shape[4], w, h, blocks, plane;
    int items, depth;
    bool for_each_element, has_bias;
    QUANTISATION;
    int factor_zero_point;
    float factor_scale, bias_scale;
};
INPUT(0, source)
OUTPUT(1, store)
INPUT(2, factors)
#ifdef REAL
INPUT(3, biases)
#define BIAS_STEP 1
#else
INPUT_AS(i32, 3, biases)
#define BIAS_STEP bias_scale
#endif
REAL_INPUT(4, slopes)
#include "ops/frame/vulkan/activation.glsl"

void main() {
    const ivec3 at = invocation();
    if (!is_within(at, ivec3(w, h, items * blocks * depth))) return;
    const int block = split_slice(at.z, blocks, depth).y;
    const ivec3 pair = for_each_element ? at : ivec3(0, 0, block);
    const ivec2 size = ivec2(w, h), pairs = for_each_element ? size : ivec2(1);
    vec4 value = real(source(at, size), in_zero_point, in_scale);
    value *= real(factors(pair, pairs), factor_zero_point, factor_scale);
    if (has_bias) value += vec4(biases(pair, pairs)) * BIAS_STEP;
    store(at, size, stored(activated(activation, value, block), zero_point, scale));
}
