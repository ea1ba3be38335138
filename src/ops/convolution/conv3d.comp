// Convolution of a volume. An invocation computes one block of channels at one place. Beyond the input stands a
// constant; other borders come as a padded copy.
// shader conv3d_w1h1d1: f32 f16 u8 u16
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"

layout(constant_id = 3) const bool grouped = false;
layout(constant_id = 4) const bool depthwise = false;
layout(constant_id = 5) const int in_zero = 0;
layout(constant_id = 6) const int weight_zero = 0;
layout(constant_id = 8) const int out_zero = 0;
layout(constant_id = 9) const float in_scale = 1;
layout(constant_id = 10) const float weight_scale = 1;
layout(constant_id = 12) const float out_scale = 1;
layout(push_constant) uniform Words {
    int in_axes, in_w, in_h, in_depth, in_blocks, in_plane;
    int axes, w, h, depth, blocks, plane, items;
    int kernel_w, kernel_h, kernel_d, dilation_w, dilation_h, dilation_d, stride_w, stride_h, stride_d;
    int pad_left, pad_top, pad_front, bias_term, activation;
    int in_channels, channels, groups;
#ifdef REAL
    float border_value;
#else
    int border_value;
#endif
};
#define DENSE
#define GROUPED
#define GROUPS_IN_CELLS
#define BYTES_LIKE_REALS
#define COLUMNS 1
#include "ops/convolution/taps.glsl"

int tap_z;                                                // the depth that the present tap reads

Lanes sample_at(int x, int y, int slice) {
    Lanes value = Lanes(border_value);
    if (is_within(ivec3(x, y, tap_z), ivec3(in_w, in_h, in_depth)))
        value = source(ivec3(x, y, slice * in_depth + tap_z), ivec2(in_w, in_h));
#ifndef REAL
    value -= in_zero;
#endif
    return value;
}

void main() {
    const ivec3 at = invocation();
    if (!is_within(at, ivec3(w, h, depth * blocks * items))) return;
    Row row = new_row(at.z / depth);
    for (int z = 0; z < kernel_d; ++z)
        for (int y = 0; y < kernel_h; ++y)
            for (int x = 0; x < kernel_w; ++x) {
                tap_z = at.z % depth * stride_d + z * dilation_d - pad_front;
                row.y = at.y * stride_h + y * dilation_h - pad_top;
                row.x[0] = at.x * stride_w + x * dilation_w - pad_left;
                add_tap(row, (z * kernel_h + y) * kernel_w + x);
            }
    store_row(row, at, 1);
}
