// From a staging buffer into a tensor, values keeping their size. An invocation writes one texel. A camera's image gets
// luma in lane 0, and the two chroma values of its 2 × 2 pixels in lanes 1 and 2, in the order of the tensor's layout.
// shader buffer_to_image: image f32 f16
// shader buffer_to_buffer: buffer f32 f16
// shader buffer_to_image_quant: image u8 u16
// shader buffer_to_buffer_quant: buffer u8 u16
// shader buffer_to_image_i32: image i32
// shader buffer_to_buffer_i32: buffer i32
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/edges/host.glsl"

layout(push_constant) uniform Words {
    int host_row, host_plane, w, h, channels, items, slices, host_type, host_layout;
    int host_item;
    bool swaps_chroma;
};
layout(binding = 0) readonly buffer Fours { Element fours[]; };
layout(binding = 1) readonly buffer Twos { uint twos[]; };
layout(binding = 2) readonly buffer Ones { uint ones[]; };
OUTPUT(3, store)

Element element(int i) {
    if (host_type == host_u8) return Element(ones[i / 4] >> 8 * (i % 4) & 0xffu);
    if (host_type == host_u16) return Element(twos[i / 2] >> 16 * (i % 2) & 0xffffu);
    if (host_type == host_f16) return Element(unpackHalf2x16(twos[i / 2] >> 16 * (i % 2)).x);
    return fours[i];
}

// Where the lanes of a pixel lie in their item. An odd last row or column has the chroma of its neighbour.
ivec4 places(ivec2 pixel, int block) {
    const int place = pixel.y * host_row + pixel.x;
    if (is_camera_image(host_layout)) {
        const ivec2 size = ivec2(w, h) / 2, quad = min(pixel / 2, size - 1);
        const ivec2 chroma = host_plane + (host_layout == i420 ? quad.y * size.x + quad.x + ivec2(0, size.x * size.y)
                                                               : quad.y * host_row + 2 * quad.x + ivec2(0, 1));
        return ivec4(place, swaps_chroma ? chroma.yx : chroma, place);
    }
    const ivec4 channel = min(channels_of(block), channels - 1);
    return host_layout == nhwc ? place * channels + channel : channel * host_plane + place;
}

void main() {
    const ivec3 at = invocation();
    if (!is_within(at, ivec3(w, h, slices))) return;
    const int blocks = blocks_of(channels);
    const ivec4 from = at.z / blocks * host_item + places(at.xy, at.z % blocks);
    store(at, ivec2(w, h), Lanes(element(from.x), element(from.y), element(from.z), element(from.w)));
}
