// A work item converts 4 × 2 pixels between a semi-planar image and three colour planes: TO_COLOURS, or back.
//
// Both hold 0 … 255. The constants are those of colour.h for floats. An odd last row or column has whole pairs.
#define NO_CHROMA 128.0f

typedef struct {
    int in_h, in_pitch, in_plane, out_h, out_pitch, out_plane;
    int red_first, v_first;
} Sizes;

#if TO_COLOURS
kernel void ENTRY(global const Stored* in, global Stored* out, Sizes s) {
    in += ITEM_PLANE * 2 * s.in_plane;
    const float4 pairs = load4(in + s.in_plane + ITEM_Y / 2 * s.in_pitch + ITEM_X) - NO_CHROMA;
    const float4 even = pairs.xxzz, odd = pairs.yyww;
    const float4 u = s.v_first ? odd : even, v = s.v_first ? even : odd;
    const float v_to_r = 1.402f, u_to_g = -0.34414f, v_to_g = -0.71414f, u_to_b = 1.772f;
    for (int y = ITEM_Y; y < min(ITEM_Y + ITEM_H, s.out_h); ++y) {
        const float4 luma = load4(in + y * s.in_pitch + ITEM_X), red = v_to_r * v + luma, blue = u_to_b * u + luma;
        global Stored* const to = out + ITEM_PLANE * 3 * s.out_plane + y * s.out_pitch + ITEM_X;
        store4(s.red_first ? red : blue, to);
        store4(v_to_g * v + u_to_g * u + luma, to + s.out_plane);
        store4(s.red_first ? blue : red, to + 2 * s.out_plane);
    }
}

#else
// Cut off, not rounded.
INLINE float4 weighted(float4 red, float4 green, float4 blue, float3 weight, float4 start) {
    return trunc(clamp(fma(weight.zzzz, blue, fma(weight.yyyy, green, fma(weight.xxxx, red, start))), 0.0f, 255.0f));
}

// The last pixel of each block gives its chroma; an odd last column stands for its pair.
kernel void ENTRY(global const Stored* in, global Stored* out, Sizes s, int2 width_and_channels) {
    const float3 to_luma = {0.299f, 0.587f, 0.114f};
    const float3 to_u = {-0.1687f, -0.3313f, 0.5f}, to_v = {0.5f, -0.4187f, -0.0813f};
    in += ITEM_PLANE * width_and_channels.y * s.in_plane + ITEM_X;
    out += ITEM_PLANE * 2 * s.out_plane + ITEM_X;
    float4 red, green, blue;
    for (int y = ITEM_Y; y < ITEM_Y + ITEM_H; ++y) {
        red = load4(in + (s.red_first ? 0 : 2) * s.in_plane + y * s.in_pitch);
        green = load4(in + s.in_plane + y * s.in_pitch);
        blue = load4(in + (s.red_first ? 2 : 0) * s.in_plane + y * s.in_pitch);
        store4(weighted(red, green, blue, to_luma, 0.0f), out + y * s.out_pitch);
    }
    const float4 u = weighted(red, green, blue, to_u, NO_CHROMA), v = weighted(red, green, blue, to_v, NO_CHROMA);
    const float4 even = s.v_first ? v : u, odd = s.v_first ? u : v;
    const float4 of_left = {even.x, odd.x, even.z, odd.z}, of_right = {even.y, odd.y, even.w, odd.w};
    const int4 has_right = ITEM_X + (int4)(1, 1, 3, 3) < width_and_channels.x;
    store4(select(of_left, of_right, has_right), out + s.out_plane + ITEM_Y / 2 * s.out_pitch);
}
#endif
