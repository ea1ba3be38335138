// Matrix product, plane by plane. An invocation computes one element in each of four channels.
// shader matmul: f32 f16 u8 u16
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/frame/vulkan/quantised.glsl"

struct Operand {
    int items, channels, h, w;
    int zero_point;
    float scale;
};
layout(push_constant) uniform Words {
    int w, h, blocks, terms;
    Operand a, b;
    int items, out_zero;
    float out_scale;
    int activation;
    bool along_channels;                                  // each item of A is a row, which lies along its channels
};
INPUT(0, left)
INPUT(1, right)
OUTPUT(2, store)
REAL_INPUT(3, slopes)
#include "ops/frame/vulkan/activation.glsl"

// An operand's single item, or channel, serves all.
int slice_in(Operand x, int item, int block) {
    return min(item, x.items - 1) * blocks_of(x.channels) + min(block, blocks_of(x.channels) - 1);
}
vec4 spread(Operand x, Lanes value) { return real(x.channels == 1 ? value.xxxx : value, x.zero_point, x.scale); }

void main() {
    const ivec3 at = invocation();
    if (!is_within(at, ivec3(w, h, blocks * items))) return;
    const int item = at.z / blocks, block = at.z % blocks;
    vec4 sum = vec4(0);
    for (int k = 0; k < terms; ++k) {
        const Lanes of_a = along_channels ? Lanes(BY_CHANNEL(left, slice_in(a, item, k / 4))[k % 4])
                                          : left(ivec3(k, at.y, slice_in(a, item, block)), ivec2(a.w, a.h));
        sum += spread(a, of_a) * spread(b, right(ivec3(at.x, k, slice_in(b, item, block)), ivec2(b.w, b.h)));
    }
    store(at, ivec2(w, h), stored(activated(activation, sum, block), out_zero, out_scale));
}
