// Convolution of whole numbers. An invocation computes one block of channels at COLUMNS neighbours in a row. The bias
// holds all that the input's zero point adds to a sum, so samples count as they are stored.
// shader conv_quant_w6h1: u8 u16 DENSE COLUMNS=6
// shader conv3x3_quant_w6h1: u8 u16 DENSE COLUMNS=6 KERNEL=3
// shader conv1x1_quant_w6h1: u8 u16 DENSE COLUMNS=6 KERNEL=1
// shader conv_depthwise_quant_w1h1: u8 u16 GROUPED COLUMNS=1
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/frame/vulkan/border.glsl"

layout(constant_id = 3) const bool has_dot_product = false;          // not used: the feature isn't enabled
layout(constant_id = 4) const bool makes_border = false;             // else no window reaches beyond the input
layout(constant_id = 5) const bool depthwise = false;
layout(push_constant) uniform Words {
    int in_w, in_h, in_blocks, in_plane;
    int w, h, blocks, plane, items;
    int kernel_w, kernel_h, stride_w, stride_h, dilation_w, dilation_h, pad_left, pad_top, bias_term, activation;
    int in_zero, weight_zero, bias_zero, out_zero;
    float in_scale, weight_scale, bias_scale, out_scale;
    int border, border_value, in_channels, channels, groups;
};
#include "ops/convolution/taps.glsl"

ivec4 sample_at(int x, int y, int slice) {
    const ivec2 size = ivec2(in_w, in_h);
    if (!makes_border || is_within(ivec2(x, y), size)) return source(ivec3(x, y, slice), size);
    if (border == constant) return ivec4(border_value);
    return source(ivec3(mirrored(border, x, in_w), mirrored(border, y, in_h), slice), size);
}

// Columns beyond the output repeat the last one that it reads, so that they stay inside the input.
#ifdef KERNEL
// Stride 1: neighbours share most of their samples, which are fetched once.
void add_window(inout Row row, ivec3 at) {
    for (int y = 0; y < KERNEL; ++y)
        for (int from = 0; from < in_blocks; ++from) {
            ivec4 samples[COLUMNS + KERNEL - 1];
            [[unroll]] for (int i = 0; i < samples.length(); ++i)
                samples[i] = sample_at(min(at.x + i, w + KERNEL - 2) - pad_left, at.y + y - pad_top,
                                       row.item * in_blocks + from);
            [[unroll]] for (int x = 0; x < KERNEL; ++x) {
                const Cell cell = cell_at(ivec3(from, row.block, y * KERNEL + x), ivec2(in_blocks, blocks));
                [[unroll]] for (int i = 0; i < COLUMNS; ++i) add(row.sums[i], times(cell, samples[i + x], bvec4(true)));
            }
        }
}
#else
void add_window(inout Row row, ivec3 at) {
    for (int y = 0; y < kernel_h; ++y)
        for (int x = 0; x < kernel_w; ++x) {
            row.y = at.y * stride_h + y * dilation_h - pad_top;
            [[unroll]] for (int i = 0; i < COLUMNS; ++i)
                row.x[i] = min(at.x + i, w - 1) * stride_w + x * dilation_w - pad_left;
            add_tap(row, y * kernel_w + x);
        }
}
#endif

void main() {
    const ivec3 at = invocation() * ivec3(COLUMNS, 1, 1);
    if (!is_within(at, ivec3(w, h, blocks * items))) return;
    Row row = new_row(at.z);
    add_window(row, at);
    store_row(row, at, 1);
}
