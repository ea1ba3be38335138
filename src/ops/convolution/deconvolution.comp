// Deconvolution, seen from the output: an invocation computes one block of channels at 4 × 2 places, and gathers the
// inputs whose windows cover them.
// shader deconvolution_w4h2c1: f32 f16 COLUMNS=4
// shader deconvolution_k3d1s2_w4h2c1: f32 f16 COLUMNS=2 KERNEL=3
// shader deconvolution_k4s2d1_w4h2c1: f32 f16 COLUMNS=2 KERNEL=4
// shader deconvolution_quant_w4h2c1: u8 u16 COLUMNS=4
// shader deconvolution_quant_k4s2d1_w4h2c1: u8 u16 COLUMNS=2 KERNEL=4
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"

layout(constant_id = 3) const int kernel_w = 1;
layout(constant_id = 4) const int kernel_h = 1;
layout(constant_id = 5) const int dilation_w = 1;
layout(constant_id = 6) const int dilation_h = 1;
layout(constant_id = 7) const int stride_w = 1;
layout(constant_id = 8) const int stride_h = 1;
layout(constant_id = 11) const int bias_term = 0;
layout(constant_id = 12) const int activation = 0;
#ifdef REAL
layout(constant_id = 13) const bool grouped = false;
layout(constant_id = 14) const bool depthwise = false;
#else
layout(constant_id = 13) const bool has_dot_product = false;         // not used: the feature isn't enabled
layout(constant_id = 14) const bool grouped = false;
layout(constant_id = 15) const bool depthwise = false;
#endif
layout(push_constant) uniform Words {
    int in_axes, in_w, in_h, in_blocks, in_plane;
    int axes, w, h, blocks, plane, items;
    int window[6], pad_left, pad_top, epilogue[2];        // window and epilogue: the constants once more
#ifndef REAL
    int in_zero, weight_zero, bias_zero, out_zero;
    float in_scale, weight_scale, bias_scale, out_scale;
#endif
    int in_channels, channels, groups;
};
#define DENSE
#define GROUPED
#include "ops/convolution/taps.glsl"

Lanes sample_at(int x, int y, int slice) {
    const ivec2 size = ivec2(in_w, in_h);
    Lanes nearest = source(ivec3(clamp(ivec2(x, y), ivec2(0), size - 1), slice), size);
#ifndef REAL
    nearest -= in_zero;
#endif
    return is_within(ivec2(x, y), size) ? nearest : Lanes(0);
}

#ifdef KERNEL
// Stride 2: every other tap of a row and of a column reaches the same two outputs.
void compute(ivec3 corner) {
    for (int phase = 0; phase < 4; ++phase) {
        const ivec2 first = ivec2(phase & 1, phase >> 1), pad = ivec2(pad_left, pad_top);
        const ivec2 at = corner.xy + (first - pad & 1);
        Row row = new_row(corner.z);
        for (int y = first.y; y < KERNEL; y += 2)
            for (int x = first.x; x < KERNEL; x += 2) {
                const ivec2 from = at + pad - ivec2(x, y) >> 1;
                row.y = from.y, row.x[0] = from.x, row.x[1] = from.x + 1;
                add_tap(row, y * KERNEL + x);
            }
        store_row(row, ivec3(at, corner.z), 2);
    }
}
#else
// The input whose window has a tap at this place of the whole result, less the tap's own offset; −1: none.
int input_at(int place, int stride) { return place >= 0 && place % stride == 0 ? place / stride : -1; }

void compute(ivec3 corner) {
    for (ivec3 at = corner; at.y < corner.y + 2; ++at.y) {
        Row row = new_row(at.z);
        for (int y = 0; y < kernel_h; ++y) {
            row.y = input_at(at.y + pad_top - y * dilation_h, stride_h);
            if (row.y < 0) continue;
            for (int x = 0; x < kernel_w; ++x) {
                [[unroll]] for (int i = 0; i < COLUMNS; ++i)
                    row.x[i] = input_at(at.x + i + pad_left - x * dilation_w, stride_w);
                add_tap(row, y * kernel_w + x);
            }
        }
        store_row(row, at, 1);
    }
}
#endif

void main() {
    const ivec3 corner = invocation() * ivec3(4, 2, 1);
    if (is_within(corner, ivec3(w, h, blocks * items))) compute(corner);
}
