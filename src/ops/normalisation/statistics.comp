// The means and variances of the norms, as floats. A work group computes one texel of them: for the planes or rows of
// four channels, for four groups of channels, or for an item. Deviations are taken from a mean that is known by then.
// shader instancenorm_reduce: f32 f16 u8 u16
// shader layernorm_step0: f32 f16 OF_LAYER
// shader groupnorm_reduce_mean: f32 f16 u8 u16 OF_GROUPS
// shader groupnorm_reduce_square: f32 OF_GROUPS
#version 450
#extension GL_GOOGLE_include_directive : require
#include "ops/frame/vulkan/storage.glsl"
#include "ops/frame/vulkan/group.glsl"
#include "ops/normalisation/norm_words.glsl"

INPUT(0, source)
OUTPUT_AS(f32, 1, store_means)
#ifndef OF_GROUPS
OUTPUT_AS(f32, 2, store_variances)
#endif

// Of whole rows, from `first` on: extent.x of them in each of extent.y slices.
vec4 sum_over(ivec3 first, ivec2 extent, bool squares, vec4 centre) {
    vec4 sum = vec4(0);
    for (int i = member(); i < in_w * extent.x * extent.y; i += members) {
        const ivec3 at = first + ivec3(i % in_w, i / in_w % extent.x, i / in_w / extent.x);
        const vec4 value = real(source(at, ivec2(in_w, in_h)), of_in.zero_point, of_in.scale) - centre;
        sum += mix(vec4(0), squares ? value * value : value, used_lanes(at.z / depth % in_blocks, channels));
    }
    return of_group(sum, by_sum);
}

#ifdef OF_GROUPS
void main() {
    const int slice = int(gl_WorkGroupID.z), item = slice / blocks_of(groups), first = slice % blocks_of(groups) * 4;
    const int slices = in_blocks / groups * depth;        // of a group
    vec4 means = vec4(0);
    for (int lane = 0; lane < min(4, groups - first); ++lane) {
        const ivec3 start = ivec3(0, 0, (item * groups + first + lane) * slices);
        means[lane] = of_lanes(sum_over(start, ivec2(in_h, slices), false, vec4(0)), by_sum).x * share;
    }
    if (member() == 0) store_means(ivec3(0, 0, slice), ivec2(1), means);
}

#else
vec4 mean_over(ivec3 at, bool squares, vec4 centre) {
#ifdef OF_LAYER
    if (!whole_item) return sum_over(at, ivec2(1), squares, centre) * share;
    const int slices = in_blocks * depth;
    return of_lanes(sum_over(ivec3(0, 0, at.z * slices), ivec2(in_h, slices), squares, centre), by_sum) * share;
#else
    return sum_over(ivec3(0, 0, at.z * depth), ivec2(in_h, depth), squares, centre) * share;
#endif
}

void main() {
    const ivec3 at = ivec3(gl_WorkGroupID);
    const vec4 mean = mean_over(at, false, vec4(0)), variance = mean_over(at, true, mean);
    if (member() != 0) return;
    store_means(at, ivec2(gl_NumWorkGroups.xy), mean);
    store_variances(at, ivec2(gl_NumWorkGroups.xy), variance);
}
#endif
