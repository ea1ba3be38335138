// Maps each element through a function of real values. An invocation computes one texel.
// shader sigmoid: f32 f16 SIGMOID
// shader sigmoid_quant: u8 u16 SIGMOID
// shader tanh: f32 f16 u8 u16 TANH
// shader hardswish: f32 f16 u8 u16 HARDSWISH
// shader elu: f32 f16 u8 u16 ELU
// shader relu6: f32 f16 u8 u16 RELU
// shader prelu: f32 f16 u8 u16 PRELU
// shader clamp: f32 f16 u8 u16 CLAMP
// shader math: f32 f16 u8 u16 MATH
// shader normalize: f32 f16 u8 u16 NORMALIZE
// shader normalize_from_u8: f32 f16 NORMALIZE FROM_BYTES
// shader unnormalize: f32 f16 u8 u16 NORMALIZE INVERSE
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/frame/vulkan/quantised.glsl"

// A function's own words hold w and h.
#define WORDS_AFTER QUANTISATION; int items, blocks, depth
#define LAST_BINDING 1

#if defined(SIGMOID)
layout(push_constant) uniform Words { int in_shape[5], axes, w, h, slices, plane; WORDS_AFTER; };
vec4 mapped(vec4 x, int block) {
    const float far = 80;                  // beyond it e^x nears the largest float, which a device needn't divide by
    return 1 / (1 + exp(-clamp(x, -far, far)));
}

#elif defined(TANH)
layout(push_constant) uniform Words { int w, h, slices; WORDS_AFTER; };
vec4 mapped(vec4 x, int block) {
    const float far = 10;                  // it is ±1 from here on, and a device may go by e^x
    return tanh(clamp(x, -far, far));
}

#elif defined(HARDSWISH)
layout(push_constant) uniform Words { int w, h, slices; WORDS_AFTER; };
vec4 mapped(vec4 x, int block) { return x * clamp(x + 3, 0, 6) / 6; }

#elif defined(ELU)
layout(push_constant) uniform Words { float alpha; int w, h, slices; WORDS_AFTER; };
vec4 mapped(vec4 x, int block) { return mix(x, alpha * (exp(x) - 1), lessThan(x, vec4(0))); }

#elif defined(RELU)
layout(constant_id = 3) const float upper_bound = 6;
layout(push_constant) uniform Words { int w, h, slices; WORDS_AFTER; };
vec4 mapped(vec4 x, int block) { return clamp(x, 0, upper_bound); }

#elif defined(PRELU)
layout(push_constant) uniform Words { int w, h, slices; WORDS_AFTER; };
INPUT_AS(f32, 1, slopes)
#undef LAST_BINDING
#define LAST_BINDING 2
vec4 mapped(vec4 x, int block) { return mix(x, x * BY_CHANNEL(slopes, block), lessThan(x, vec4(0))); }

#elif defined(CLAMP)
layout(push_constant) uniform Words { int w, h, slices; WORDS_AFTER; };
INPUT_AS(f32, 1, lower)
INPUT_AS(f32, 2, upper)
#undef LAST_BINDING
#define LAST_BINDING 3
vec4 mapped(vec4 x, int block) { return max(min(x, BY_CHANNEL(upper, block)), BY_CHANNEL(lower, block)); }

#elif defined(MATH)
const int absolute = 0, negation = 1, exponential = 2, logarithm = 3, root = 4, power = 5;    // and 6, the reciprocal
layout(constant_id = 3) const int function = exponential;
layout(push_constant) uniform Words { int w, h, slices; float exponent; WORDS_AFTER; };

// The device's own power is undefined for a base below 0, and for 0 to a power that isn't above 0.
vec4 raised(vec4 x) {
    if (exponent == 0) return vec4(1);
    const float infinite = uintBitsToFloat(0x7f800000u), no_number = uintBitsToFloat(0x7fc00000u);
    const vec4 size = mix(pow(abs(x), vec4(exponent)), vec4(exponent > 0 ? 0 : infinite), equal(x, vec4(0)));
    const vec4 of_negative = fract(exponent) != 0 ? vec4(no_number) : fract(exponent / 2) != 0 ? -size : size;
    return mix(size, of_negative, lessThan(x, vec4(0)));
}

vec4 mapped(vec4 x, int block) {
    switch (function) {
    case absolute: return abs(x);
    case negation: return -x;
    case exponential: return exp(x);
    case logarithm: return log(x);
    case root: return sqrt(x);
    case power: return raised(x);
    default: return 1 / x;
    }
}

#elif defined(NORMALIZE)
layout(push_constant) uniform Words { int w, h, blocks_and_items[2]; vec4 mean, factor; WORDS_AFTER; };
#ifdef INVERSE
vec4 mapped(vec4 x, int block) { return x / factor + mean; }
#else
vec4 mapped(vec4 x, int block) { return (x - mean) * factor; }
#endif
#endif

#ifdef FROM_BYTES
INPUT_AS(u8, 0, source)                    // they count as 0 … 255
#else
INPUT(0, source)
#endif
OUTPUT(LAST_BINDING, store)

void main() {
    const ivec3 at = invocation();
    if (!is_within(at, ivec3(w, h, items * blocks * depth))) return;
    vec4 value = mapped(real(Lanes(source(at, ivec2(w, h))), in_zero_point, in_scale), at.z / depth % blocks);
#ifndef REAL
    value = mix(value, vec4(0), isnan(value));            // its bits would reach the other lanes
#endif
    store(at, ivec2(w, h), stored(value, zero_point, scale));
}
