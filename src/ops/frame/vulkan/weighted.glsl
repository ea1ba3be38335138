// The bindings and the arithmetic of layers that sum products of their input with packed weights (weights.h).
//
//     Sums sums = sums_from(BY_CHANNEL(bias, block));
//     add(sums, times(cell_at(ivec3(from, block, tap), blocks), source(at, plane), used_lanes(from, in_channels)));
//     store(at, plane, finished(total(sums), block));
//
// Whole types have bytes for weights, and sum in integers: in two words for 16 bits, or with LONG_SUMS. The shader has
// `activation` and, for those types, `weight_zero`, `out_zero`, `in_scale`, `weight_scale` and `out_scale`. Its bytes
// lie in cells with the output outside, unless it defines INPUT_OUTSIDE, or BYTES_LIKE_REALS. With FLAT_WEIGHTS, an
// image of weights has two dimensions.
#extension GL_EXT_control_flow_attributes : require
INPUT(0, source)
OUTPUT(1, store)
#ifdef REAL
#if defined(FLAT_WEIGHTS) && defined(MODE_image)
layout(binding = 2) uniform sampler2D weights_data;
vec4 weights(ivec3 at, ivec2 plane) { return texelFetch(weights_data, ivec2(at.x, at.z * plane.y + at.y), 0); }
#else
INPUT(2, weights)
#endif
INPUT(3, bias)
INPUT(4, slopes)
#else
INPUT_AS(u8, 2, weight_bytes)
INPUT_AS(i32, 3, bias)
INPUT_AS(f32, 4, slopes)
ivec4 weights(ivec3 at, ivec2 plane) { return weight_bytes(at, plane) - weight_zero; }
#endif
#include "ops/frame/vulkan/activation.glsl"

// The weights from a block of inputs to a block of outputs.
struct Cell {
    Lanes of_input[4];
};

// `at` counts blocks of inputs, blocks of outputs and taps; `size` is how many there are of the first two.
#if defined(REAL) || defined(BYTES_LIKE_REALS)
Cell cell_at(ivec3 at, ivec2 size) {
    Cell cell;
    [[unroll]] for (int i = 0; i < 4; ++i) cell.of_input[i] = weights(ivec3(4 * at.x + i, at.yz), size * ivec2(4, 1));
    return cell;
}
#else
#ifdef MODE_image
uvec4 cell_words(ivec3 at, ivec2 size) { return texelFetch(weight_bytes_data, at, 0); }
#else
layout(binding = 2) readonly buffer cells_block { uvec4 cells[]; };
uvec4 cell_words(ivec3 at, ivec2 size) { return cells[texel_index(at, size)]; }
#endif

Cell cell_at(ivec3 at, ivec2 size) {
    const uvec4 words = cell_words(at, size);
    Cell cell;
    [[unroll]] for (int i = 0; i < 4; ++i)
#ifdef INPUT_OUTSIDE
        cell.of_input[i] = unpack_u8(words[i]) - weight_zero;
#else
        cell.of_input[i] = ivec4(words >> 8 * i & 0xffu) - weight_zero;
#endif
    return cell;
}
#endif

Lanes times(Cell cell, Lanes value, bvec4 used) {
#ifdef REAL
    return mat4(cell.of_input[0], cell.of_input[1], cell.of_input[2], cell.of_input[3]) * mix(vec4(0), value, used);
#else
    // Spare lanes meet weights of 0, and no whole number is NaN.
    return cell.of_input[0] * value.x + cell.of_input[1] * value.y + cell.of_input[2] * value.z +
           cell.of_input[3] * value.w;
#endif
}

#if defined(TYPE_u16) || (defined(TYPE_u8) && defined(LONG_SUMS))
struct Sums {
    uvec4 low;
    ivec4 high;
};
Sums sums_from(ivec4 start) { return Sums(uvec4(start), start >> 31); }

void add(inout Sums sums, ivec4 terms) {
    uvec4 carry;
    sums.low = uaddCarry(sums.low, uvec4(terms), carry);
    sums.high += ivec4(carry) + (terms >> 31);
}

// The low word is taken with a sign, so that a small negative sum isn't the difference of two large floats.
vec4 total(Sums sums) { return vec4(sums.high + ivec4(sums.low >> 31)) * 4294967296.0 + vec4(ivec4(sums.low)); }
#else
#define Sums Lanes
Sums sums_from(Lanes start) { return start; }
void add(inout Sums sums, Lanes terms) { sums += terms; }
vec4 total(Sums sums) { return vec4(sums); }
#endif

// What the output stores for the totals of a block of its channels.
Lanes finished(vec4 totals, int block) {
#ifdef REAL
    return activated(activation, totals, block);
#else
    return stored(activated(activation, totals * (in_scale * weight_scale), block), out_zero, out_scale);
#endif
}
