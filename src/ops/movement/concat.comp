// Copies one item of a source to its place in the output. An invocation writes one texel of the output. Where that
// place begins inside a block of channels, the lanes before it keep what earlier sources have written.
// shader concat: f32 f16
// shader concat_quant: u8 u16
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/frame/vulkan/quantised.glsl"

layout(constant_id = 4) const int activation = 0;
layout(push_constant) uniform Words {
    int in_w, in_h, in_d, blocks_written, in_plane;
    int w, h, d, blocks, plane;
    int first_in_block;
    int first_channel;                                    // counted through the whole blocks of all items
    QUANTISATION;
    int in_channels, left, top, front;                    // the last three: the place along other axes
};
INPUT(0, source)
WRITTEN_INPUT(1, so_far)
OUTPUT(2, store)
REAL_INPUT(3, slopes)
#include "ops/frame/vulkan/activation.glsl"

void main() {
    const ivec3 at = invocation();
    const int shift = first_channel % 4, block = at.z / in_d, z = at.z % in_d;
    if (!is_within(ivec3(at.xy, block), ivec3(in_w, in_h, blocks_of(shift + in_channels)))) return;

    // The source's channels 4 × block − shift … lie in two of its blocks.
    const ivec2 pair = first_in_block + clamp(ivec2(block - 1, block), 0, blocks_of(in_channels) - 1);
    const Lanes before = source(ivec3(at.xy, pair.x * in_d + z), ivec2(in_w, in_h));
    const Lanes own = source(ivec3(at.xy, pair.y * in_d + z), ivec2(in_w, in_h));
    Lanes value = shift == 0   ? own
                  : shift == 1 ? Lanes(before.w, own.xyz)
                  : shift == 2 ? Lanes(before.zw, own.xy)
                               : Lanes(before.yzw, own.x);

    const int out_block = first_channel / 4 + block;
    const ivec3 to = ivec3(at.x + left, at.y + top, out_block * d + front + z);
    if (activation == 0) value = REQUANTISED(value);
    else value = stored(activated(activation, real(value, in_zero_point, in_scale), out_block % blocks), zero_point,
                        scale);
    if (block == 0 && shift > 0) value = mix(value, so_far(to, ivec2(w, h)), used_lanes(0, shift));
    store(to, ivec2(w, h), value);
}
