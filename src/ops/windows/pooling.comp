// Pooling. An invocation folds one window of a block of channels. A whole plane takes two passes: the first folds the
// rows of each column into one, the second the columns of that row.
// shader pooling: f32 f16
// shader pooling_global_rows: f32 f16 GLOBAL ROWS
// shader pooling_global_cols: f32 f16 GLOBAL
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"

const int largest_value = 0;                              // PoolKind; else the mean
const float lowest = -3.4028234e38;
layout(constant_id = 3) const int kind = largest_value;
INPUT(0, source)
OUTPUT(1, store)

// Over a rectangle without its far edges, of which a mean counts so many places.
vec4 fold(ivec2 from, ivec2 to, int slice, ivec2 size, int counted) {
    vec4 result = vec4(kind == largest_value ? lowest : 0);
    for (int y = from.y; y < to.y; ++y)
        for (int x = from.x; x < to.x; ++x) {
            const vec4 value = source(ivec3(x, y, slice), size);
            result = kind == largest_value ? max(result, value) : result + value;
        }
    return kind == largest_value ? result : result / counted;
}

#ifdef GLOBAL
layout(push_constant) uniform Words { int in_axes, in_w, in_h, blocks, in_plane, out_shape[5], items; };

void main() {
    const ivec3 at = invocation();
#ifdef ROWS
    const ivec2 size = ivec2(in_w, in_h), window = ivec2(1, in_h), result = ivec2(in_w, 1);
#else
    const ivec2 size = ivec2(in_w, 1), window = size, result = ivec2(1);
#endif
    if (is_within(at, ivec3(result, blocks * items)))
        store(at, result, fold(at.xy, at.xy + window, at.z, size, window.x * window.y));
}

#else
layout(constant_id = 6) const int stride_w = 1;
layout(constant_id = 7) const int stride_h = 1;
// Places count in the source, which is padded where the layer is.
layout(push_constant) uniform Words {
    int in_axes, in_w, in_h, in_slices, in_plane;
    int axes, w, h, slices, plane;
    ivec2 window;
    ivec2 input_from, input_to;                           // the samples of the input itself
    ivec2 counted_from, counted_to;                       // those that a mean counts
};

void main() {
    const ivec3 at = invocation();
    if (!is_within(at, ivec3(w, h, slices))) return;
    const ivec2 from = at.xy * ivec2(stride_w, stride_h), to = from + window;
    const ivec2 counted = max(min(to, counted_to) - max(from, counted_from), 1);
    store(at, ivec2(w, h),
          fold(max(from, input_from), min(to, input_to), at.z, ivec2(in_w, in_h), counted.x * counted.y));
}
#endif
