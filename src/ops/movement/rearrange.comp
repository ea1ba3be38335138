// Moves elements by a rule for their places. An invocation writes one texel, and fetches each of its lanes by itself.
// shader shufflechannel: f32 f16 SHUFFLE
// shader depth_to_space: f32 f16 DEPTH_TO_SPACE
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"

INPUT(0, source)
OUTPUT(1, store)

// A rule has the words in_w, in_h, w, h, blocks, channels and items. Places are column, row and channel.
#if defined(SHUFFLE)
layout(push_constant) uniform Words { int in_w, in_h, channels, w, h, blocks, groups, items; };
#define in_blocks blocks
ivec3 origin(ivec3 place) { return ivec3(place.xy, place.z % groups * (channels / groups) + place.z / groups); }

#elif defined(DEPTH_TO_SPACE)
layout(constant_id = 3) const int side = 1;
const int blocks_first = 0;                               // DepthOrder
layout(constant_id = 4) const int order = blocks_first;
layout(push_constant) uniform Words { int in_w, in_h, in_blocks, w, h, blocks, channels, items; };
ivec3 origin(ivec3 place) {
    const int in_square = place.y % side * side + place.x % side;
    const int channel = order == blocks_first ? in_square * channels + place.z : place.z * side * side + in_square;
    return ivec3(place.xy / side, channel);
}
#endif

void main() {
    const ivec3 at = invocation();
    if (!is_within(at, ivec3(w, h, blocks * items))) return;
    const int first_slice = at.z / blocks * in_blocks;
    const ivec4 channel = min(channels_of(at.z % blocks), channels - 1);
    Lanes value;
    for (int lane = 0; lane < 4; ++lane) {
        const ivec3 from = origin(ivec3(at.xy, channel[lane]));
        value[lane] = source(ivec3(from.xy, first_slice + from.z / 4), ivec2(in_w, in_h))[from.z % 4];
    }
    store(at, ivec2(w, h), value);
}
