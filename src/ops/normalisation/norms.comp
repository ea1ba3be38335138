// Applies the statistics of a norm: an invocation normalises, scales, shifts and activates one texel. TIMES_PLUS
// multiplies by a second input and adds a third before the activation; SQUARES only writes the squared deviations.
// shader instancenorm: f32 f16 u8 u16
// shader mad_in: f32 f16 u8 u16 TIMES_PLUS
// shader groupnorm_sub_mean_square: f32 f16 u8 u16 OF_GROUPS SQUARES
// shader groupnorm: f32 f16 u8 u16 OF_GROUPS
// shader layernorm_step1: f32 f16 OF_LAYER
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/normalisation/norm_words.glsl"

#ifdef REAL
#define FACTORS TYPE
#else
#define FACTORS f32
#endif
const int scaled_and_shifted = 4;
#ifdef OF_LAYER
layout(constant_id = 4) const int activation = 0;
const int affine = scaled_and_shifted;
#else
layout(constant_id = 3) const int activation = 0;
layout(constant_id = 4) const int affine = 0;
#endif

INPUT(0, source)
#if defined(SQUARES)
INPUT_AS(f32, 1, means)
OUTPUT_AS(f32, 2, store)
#elif defined(TIMES_PLUS)
INPUT(1, times)
INPUT(2, plus)
INPUT_AS(f32, 3, means)
INPUT_AS(f32, 4, variances)
INPUT_AS(FACTORS, 5, scales)
INPUT_AS(FACTORS, 6, shifts)
OUTPUT(7, store)
INPUT_AS(FACTORS, 8, slopes)
#else
INPUT_AS(f32, 1, means)
INPUT_AS(f32, 2, variances)
#ifdef OF_LAYER
OUTPUT(3, store)
INPUT_AS(FACTORS, 4, scales)
INPUT_AS(FACTORS, 5, shifts)
#else
INPUT_AS(FACTORS, 3, scales)
INPUT_AS(FACTORS, 4, shifts)
OUTPUT(5, store)
#endif
INPUT_AS(FACTORS, 6, slopes)
#endif
#ifndef SQUARES
#include "ops/frame/vulkan/activation.glsl"
#endif

// Where the statistics of a texel lie. A lane of −1: each channel has its own.
struct Place {
    ivec3 at;
    ivec2 size;
    int lane;
};
Place place_for(ivec3 at, int item, int block) {
#if defined(OF_GROUPS)
    const int group = block / (blocks / groups);
    return Place(ivec3(0, 0, item * blocks_of(groups) + group / 4), ivec2(1), group % 4);
#elif defined(OF_LAYER)
    return whole_item ? Place(ivec3(0, 0, item), ivec2(1), 0) : Place(ivec3(0, at.yz), ivec2(1, h), -1);
#else
    return Place(ivec3(0, 0, item * blocks + block), ivec2(1), -1);
#endif
}
vec4 picked(vec4 statistics, Place place) { return place.lane < 0 ? statistics : vec4(statistics[place.lane]); }

vec4 real_by(Quantisation q, Lanes value) { return real(value, q.zero_point, q.scale); }

void main() {
    const ivec3 at = invocation();
    const ivec2 size = ivec2(w, h);
    if (!is_within(at, ivec3(size, items * blocks * depth))) return;
    const ivec3 part = split_slice(at.z, blocks, depth);
    const int block = part.y;
    const Place place = place_for(at, part.x, block);
    vec4 value = real_by(of_in, source(at, size)) - picked(means(place.at, place.size), place);
#ifdef SQUARES
    store(at, size, value * value);
#else
    value *= inversesqrt(picked(variances(place.at, place.size), place) + epsilon);
    if (affine == scaled_and_shifted) value = value * BY_CHANNEL(scales, block) + BY_CHANNEL(shifts, block);
#ifdef TIMES_PLUS
    value = value * real_by(of_times, times(at, size)) + real_by(of_plus, plus(at, size));
#endif
    value = mix(vec4(0), activated(activation, value, block), used_lanes(block, channels));
    store(at, size, stored(value, of_out.zero_point, of_out.scale));
#endif
}
