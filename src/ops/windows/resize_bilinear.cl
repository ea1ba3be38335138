// A work item computes 4 × ITEM_H outputs, each between four samples of the input; with VOLUME, between eight.
typedef struct {
    int in_w, in_h, in_pitch, in_plane, out_pitch, out_plane, half_pixel;
#ifdef VOLUME
    int in_depth, out_depth, spare[7];
#else
    int spare;
#endif
} Sizes;

// Where outputs lie along an axis: between two samples, and how near the second.
typedef struct {
    int4 first, second;
    float4 weight;
} Between;

INLINE Between between(int4 outputs, float scale, int size, int half_pixel) {
    const float4 own = convert_float4(outputs);
    const float4 at = half_pixel ? fma(own + 0.5f, (float4)scale, (float4)-0.5f) : own * scale, low = floor(at);
    const int4 first = convert_int4_sat(low), last = size - 1;
    const Between result = {clamp(first, (int4)0, last), clamp(first, (int4)-1, last - 1) + 1, at - low};
    return result;
}

INLINE float4 blend(float4 first, float4 second, float4 weight) { return MAD(weight, second - first, first); }

INLINE float4 gather(global const Stored* row, int4 x) {
    return (float4)(load1(row + x.x), load1(row + x.y), load1(row + x.z), load1(row + x.w));
}

INLINE float4 along_row(global const Stored* row, Between x) {
    return blend(gather(row, x.first), gather(row, x.second), x.weight);
}

INLINE float4 in_plane(global const Stored* plane, Between x, Between y, int pitch) {
    return blend(along_row(plane + y.first.x * pitch, x), along_row(plane + y.second.x * pitch, x), y.weight);
}

// The scales are input over output, for W, H and D.
#ifdef VOLUME
kernel void ENTRY(global const Stored* in, global Stored* out, Sizes s, float4 scale) {
    const Between z = between((int4)(ITEM_PLANE % s.out_depth), scale.z, s.in_depth, s.half_pixel);
    in += ITEM_PLANE / s.out_depth * s.in_depth * s.in_plane;
#else
kernel void ENTRY(global const Stored* in, global Stored* out, Sizes s, float2 scale) {
    in += ITEM_PLANE * s.in_plane;
#endif
    const Between x = between(ITEM_X + LANES, scale.x, s.in_w, s.half_pixel);
    for (int row = ITEM_Y; row < ITEM_Y + ITEM_H; ++row) {
        const Between y = between((int4)row, scale.y, s.in_h, s.half_pixel);
#ifdef VOLUME
        const float4 result = blend(in_plane(in + z.first.x * s.in_plane, x, y, s.in_pitch),
                                    in_plane(in + z.second.x * s.in_plane, x, y, s.in_pitch), z.weight);
#else
        const float4 result = in_plane(in, x, y, s.in_pitch);
#endif
        store4(result, out + ITEM_PLANE * s.out_plane + row * s.out_pitch + ITEM_X);
    }
}
