// From a tensor into a staging buffer. That holds each item's elements in the caller's order, cut into rows of the
// tensor's width. An invocation writes four neighbours of a row, since bytes share their word: of four invocations side
// by side, each takes another plane. Bytes are cut off, not rounded.
// shader image_to_buffer: image f32 f16
// shader buffer_out_buffer: buffer f32 f16
// shader image_out_buffer_quant: image u8 u16
// shader buffer_out_buffer_quant: buffer u8 u16
// shader image_to_buffer_i32: image i32
// shader buffer_out_buffer_i32: buffer i32
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/edges/host.glsl"

layout(push_constant) uniform Words {
    int host_row, host_plane, w, h, depth, channels, host_type, host_layout;
    int host_item, rows, items;                           // rows: of an item
    bool swaps_chroma;
};
INPUT(0, source)
layout(binding = 1) writeonly buffer Fours { Lanes fours[]; };
layout(binding = 2) writeonly buffer Twos { uvec2 twos[]; };
layout(binding = 3) writeonly buffer Ones { uint ones[]; };

// Column, row, depth and channel of a camera's byte behind the luma. The top left pixel speaks for its 2 × 2.
ivec4 chroma_origin(int i) {
    const int quads = w / 2 * (h / 2), second = host_layout == i420 ? int(i >= quads) : i % w % 2;
    const ivec2 quad = host_layout == i420 ? ivec2(i % quads % (w / 2), i % quads / (w / 2)) : ivec2(i % w / 2, i / w);
    return ivec4(2 * quad, 0, 1 + (second ^ int(swaps_chroma)));
}

ivec4 origin(int x, int row) {
    const int i = row * w + x, plane = row / h;
    if (is_camera_image(host_layout) && plane > 0) return chroma_origin(i - w * h);
    if (host_layout == nhwc) return ivec4(i / channels % w, i / channels / w, 0, i % channels);
    return ivec4(x, row % h, plane % depth, plane / depth);
}

void main() {
    const ivec3 at = invocation();
    const int blocks = blocks_of(channels), item = at.z / (blocks * depth), left = at.x & ~3;
    const int row = (4 * (at.z % (blocks * depth)) + at.x % 4) * h + at.y;
    if (at.x >= host_row || at.y >= h || item >= items || row >= rows) return;
    Lanes value;
    for (int i = 0; i < 4; ++i) {
        const ivec4 from = origin(min(left + i, w - 1), row);
        value[i] = source(ivec3(from.xy, slice_of(item, from.w / 4, from.z, blocks, depth)), ivec2(w, h))[from.w % 4];
    }

    const int to = (item * host_item + row * host_row + left) / 4;
#ifdef REAL
    if (host_type == host_u8) ones[to] = pack_u8(ivec4(mix(vec4(0), min(value, 255), greaterThan(value, vec4(0)))));
    else if (host_type == host_f16) twos[to] = pack_f16(value);
#else
    if (host_type == host_u8) ones[to] = pack_u8(value);
    else if (host_type == host_u16) twos[to] = pack_u16(value);
#endif
    else fours[to] = value;
}
