// Moves elements by a rule for their places. An invocation writes one texel, and fetches each of its lanes by itself.
// shader shufflechannel: f32 f16 u8 u16 SHUFFLE
// shader depth_to_space: f32 f16 BLOCKS TO_SPACE
// shader depth_to_space_quant: u8 u16 BLOCKS TO_SPACE
// shader space_to_depth: f32 f16 u8 u16 BLOCKS
// shader permute: f32 f16 u8 u16 TURN OWN_WORDS=6
// shader transpose: f32 f16 u8 u16 TURN OWN_WORDS=3
// shader reshape: f32 f16 IN_ORDER OWN_WORDS=6
// shader reshape_quant: u8 u16 IN_ORDER OWN_WORDS=10
// shader flatten: f32 f16 u8 u16 IN_ORDER OWN_WORDS=8
// shader crop: f32 f16 u8 u16 CROP
// shader slice: f32 f16 u8 u16 SLICE
// shader strided_slice: f32 f16 u8 u16 STRIDED
// shader pad: f32 f16 u8 u16 PAD
// shader tile: f32 f16 u8 u16 TILE
// shader resize_nearest_neighbor: f32 f16 u8 u16 NEAREST
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/frame/vulkan/quantised.glsl"

INPUT(0, source)
OUTPUT(1, store)

// Shapes and places are indexed by these. A rule turns a place of the output into one of the input.
const int N = 0, C = 1, H = 2, W = 3, D = 4, dimensions = 5;
#define WORDS_AFTER int in_shape[dimensions], shape[dimensions]; QUANTISATION

#if defined(SHUFFLE)
layout(push_constant) uniform Words { int extents[6], groups; WORDS_AFTER; };
void to_origin(inout int place[dimensions]) { place[C] = place[C] % groups * (shape[C] / groups) + place[C] / groups; }

#elif defined(BLOCKS)
layout(constant_id = 3) const int side = 1;
const int blocks_first = 0;                               // DepthOrder
layout(constant_id = 4) const int order = blocks_first;
layout(push_constant) uniform Words { int extents[6]; WORDS_AFTER; };
void to_origin(inout int place[dimensions]) {
#ifdef TO_SPACE
    const int in_square = place[H] % side * side + place[W] % side;
    place[C] = order == blocks_first ? in_square * shape[C] + place[C] : place[C] * side * side + in_square;
    place[H] /= side, place[W] /= side;
#else
    const int in_square = order == blocks_first ? place[C] / in_shape[C] : place[C] % (side * side);
    place[C] = order == blocks_first ? place[C] % in_shape[C] : place[C] / (side * side);
    place[H] = place[H] * side + in_square / side, place[W] = place[W] * side + in_square % side;
#endif
}

#elif defined(TURN)
layout(push_constant) uniform Words { int extents[OWN_WORDS], order; WORDS_AFTER; };
void to_origin(inout int place[dimensions]) {
    const int own[dimensions] = place, bits = 3;
    for (int k = 0; k < dimensions; ++k) place[bitfieldExtract(uint(order), bits * k, bits)] = own[k];
}

#elif defined(IN_ORDER)
layout(constant_id = 3) const bool channels_last = false;
layout(push_constant) uniform Words { int extents[OWN_WORDS]; WORDS_AFTER; };
int axis(int rank) {                                      // the outermost first
    return channels_last ? int[](N, D, H, W, C)[rank] : int[](N, C, D, H, W)[rank];
}
void to_origin(inout int place[dimensions]) {
    int element = 0;
    for (int rank = 0; rank < dimensions; ++rank) element = element * shape[axis(rank)] + place[axis(rank)];
    for (int rank = dimensions - 1; rank >= 0; --rank) {
        place[axis(rank)] = element % in_shape[axis(rank)];
        element /= in_shape[axis(rank)];
    }
}

#elif defined(CROP)
layout(constant_id = 3) const bool has_chroma = false;    // in lanes 1 and 2: it moves by whole blocks of 2 × 2
layout(push_constant) uniform Words { int shape_blocks[10], left, top, reserved; WORDS_AFTER; };
void to_origin(inout int place[dimensions]) {
    const int unit = has_chroma && place[C] > 0 ? 2 : 1;
    place[H] = min(place[H] / unit + top / unit, in_shape[H] / unit - 1) * unit;
    place[W] = min(place[W] / unit + left / unit, in_shape[W] / unit - 1) * unit;
}

#elif defined(SLICE)
// A pass writes one item. The offset counts on through the whole blocks of the items before it.
layout(constant_id = 3) const int axis = C;
layout(push_constant) uniform Words { int in_w, in_h, in_blocks, size, offset, first_block; WORDS_AFTER; };
void to_origin(inout int place[dimensions]) { place[axis] += offset - 4 * place[N] * in_blocks; }

#elif defined(STRIDED)
layout(push_constant) uniform Words {
    int extents[6], begin_w, begin_h, begin_c, step_w, step_h, step_c;
    int begin_n, begin_d, step_n, step_d;
    WORDS_AFTER;
};
void to_origin(inout int place[dimensions]) {
    place = int[](begin_n + place[N] * step_n, begin_c + place[C] * step_c, begin_h + place[H] * step_h,
                  begin_w + place[W] * step_w, begin_d + place[D] * step_d);
}

#elif defined(PAD)
#include "ops/frame/vulkan/border.glsl"
layout(constant_id = 3) const int border = constant;
layout(push_constant) uniform Words { int extents[6], left, top; float border_value; int front; WORDS_AFTER; };
void to_origin(inout int place[dimensions]) {
    place[H] -= top, place[W] -= left, place[D] -= front;
    if (border != constant)
        for (int k = H; k <= D; ++k) place[k] = mirrored(border, place[k], in_shape[k]);
}

#elif defined(TILE)
layout(push_constant) uniform Words { int extents[6]; WORDS_AFTER; };
void to_origin(inout int place[dimensions]) {
    for (int k = 0; k < dimensions; ++k) place[k] %= in_shape[k];
}

#elif defined(NEAREST)
layout(push_constant) uniform Words { int extents[8]; bool rounds; float across, down; bool half_pixel; WORDS_AFTER; };
int nearest(int i, float step, int size) {
    precise const float place = half_pixel ? (i + 0.5) * step : i * step + (rounds ? 0.5 : 0);
    return min(int(place), size - 1);
}
void to_origin(inout int place[dimensions]) {
    place[H] = nearest(place[H], down, in_shape[H]), place[W] = nearest(place[W], across, in_shape[W]);
}
#endif

void main() {
    ivec3 at = invocation();
    const int blocks = blocks_of(shape[C]);
#ifdef SLICE
    if (at.z >= blocks * shape[D]) return;
    at.z += first_block * shape[D];
#endif
    if (!is_within(at, ivec3(shape[W], shape[H], shape[N] * blocks * shape[D]))) return;
    const ivec3 part = split_slice(at.z, blocks, shape[D]);
    const ivec4 channel = min(channels_of(part.y), shape[C] - 1);
    Lanes value;
    for (int lane = 0; lane < 4; ++lane) {
        int place[dimensions] = int[](part.x, channel[lane], at.y, at.x, part.z);
        to_origin(place);
#ifdef PAD
        if (!is_within(ivec3(place[W], place[H], place[D]), ivec3(in_shape[W], in_shape[H], in_shape[D]))) {
            store(at, ivec2(shape[W], shape[H]), stored(vec4(border_value), zero_point, scale));
            return;
        }
#endif
        const int slice = slice_of(place[N], place[C] / 4, place[D], blocks_of(in_shape[C]), in_shape[D]);
        value[lane] = source(ivec3(place[W], place[H], slice), ivec2(in_shape[W], in_shape[H]))[place[C] % 4];
    }
    store(at, ivec2(shape[W], shape[H]), REQUANTISED(value));
}
