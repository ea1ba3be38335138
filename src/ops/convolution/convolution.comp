// Convolution. An invocation computes one block of channels at COLUMNS neighbours in a row, which share their weights.
// The input's border is there already: a padded copy, or an image whose margins have been cleared.
// shader convolution_w4h1_push: f32 f16 DENSE COLUMNS=4
// shader convolution_w8h1_push: image f32 f16 DENSE COLUMNS=8
// shader convolutiondepthwise_group: f32 f16 GROUPED COLUMNS=1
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
#ifdef DENSE
layout(constant_id = 12) const int activation = 0;
#else
layout(constant_id = 13) const int activation = 0;
layout(constant_id = 14) const bool depthwise = false;
#endif
layout(push_constant) uniform Words {
    int in_axes, in_w, in_h, in_blocks, in_plane;
    int axes, w, h, blocks, plane, items;
#ifdef DENSE
    int window[6], pad_left, pad_top, epilogue[2], in_channels;       // window and epilogue: the constants once more
#else
    int pad_left, pad_top, in_channels, channels, groups;
#endif
};
#include "ops/convolution/taps.glsl"

vec4 sample_at(int x, int y, int slice) { return OR_BORDER(source, ivec3(x, y, slice), ivec2(in_w, in_h)); }

void main() {
    const ivec3 at = invocation() * ivec3(COLUMNS, 1, 1);
    if (!is_within(at, ivec3(w, h, blocks * items))) return;
    Row row = new_row(at.z);
    for (int y = 0; y < kernel_h; ++y)
        for (int x = 0; x < kernel_w; ++x) {
            row.y = at.y * stride_h + y * dilation_h - pad_top;
            // Columns beyond the output repeat its last one, so that they read inside the input.
            [[unroll]] for (int i = 0; i < COLUMNS; ++i)
                row.x[i] = min(at.x + i, w - 1) * stride_w + x * dilation_w - pad_left;
            add_tap(row, y * kernel_w + x);
        }
    store_row(row, at, 1);
}
