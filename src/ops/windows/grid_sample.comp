// Reads the input at the places that a grid names, along two axes or three. An invocation computes one texel.
// shader gridsample: f32 f16 u8 u16
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/frame/vulkan/quantised.glsl"

const int zeros = 0, reflection = 2, nearest = 1;         // GridOutside, GridSampling
layout(constant_id = 3) const int outside = zeros;
layout(constant_id = 4) const int align_corners = 0;
layout(constant_id = 5) const int sampling = 0;
layout(constant_id = 6) const int axes = 2;
layout(constant_id = 7) const bool grid_of_halves = false;
layout(push_constant) uniform Words { int in_w, in_h, in_blocks, w, h, blocks; QUANTISATION; int in_d, d, items; };
INPUT(0, source)
OUTPUT(1, store)
layout(binding = 2) readonly buffer Grid { uint grid[]; };

// Within ±2²⁴, infinity and NaN too. It works on the bits: a compiler may drop a test for NaN.
float bounded(float value) {
    const uint bits = floatBitsToUint(value), sign_bit = 1u << 31;
    return uintBitsToFloat(bits & sign_bit | min(bits & ~sign_bit, floatBitsToUint(float(1 << 24))));
}

// In samples of the input, along an axis of that size.
float place_of(int i, int size) {
    const float coordinate = grid_of_halves ? unpackHalf2x16(grid[i / 2])[i % 2] : uintBitsToFloat(grid[i]);
    float part = (bounded(coordinate) + 1) / 2;           // of the way from edge to edge
    if (outside == reflection) part = abs(part - 2 * roundEven(part / 2));
    float place = bounded(align_corners != 0 ? part * (size - 1) : part * size - 0.5);
    if (outside != zeros) place = clamp(place, 0, size - 1);
    return sampling == nearest ? roundEven(place) : place;
}

void main() {
    const ivec3 at = invocation();
    if (!is_within(at, ivec3(w, h, items * blocks * d))) return;
    const ivec3 part = split_slice(at.z, blocks, d), size = ivec3(in_w, in_h, in_d);
    const int first = (((part.x * d + part.z) * h + at.y) * w + at.x) * axes;
    const vec3 place =
        vec3(place_of(first, in_w), place_of(first + 1, in_h), axes == 3 ? place_of(first + 2, in_d) : 0);
    const vec3 beyond = place - floor(place);
    vec4 sum = vec4(0);
    for (int corner = 0; corner < 1 << axes; ++corner) {
        const ivec3 further = ivec3(corner) >> ivec3(0, 1, 2) & 1, from = ivec3(floor(place)) + further;
        const vec3 weights = mix(1 - beyond, beyond, bvec3(further));
        const float weight = weights.x * weights.y * weights.z;
        if (weight == 0 || !is_within(from, size)) continue;
        const ivec3 texel = ivec3(from.xy, slice_of(part.x, part.y, from.z, blocks, in_d));
        sum += weight * real(source(texel, size.xy), in_zero_point, in_scale);
    }
    store(at, ivec2(w, h), stored(sum, zero_point, scale));
}
