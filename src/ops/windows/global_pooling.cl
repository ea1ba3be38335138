// A work group computes the maximum (LARGEST is 1), or the sum times a factor: of a channel; ALONG_ROWS, of a row.
typedef struct {
    int w, h, depth, channels, in_pitch, in_plane, out_pitch, out_plane;
} Sizes;

#define NEUTRAL (LARGEST ? -FLT_MAX : 0.0f)

INLINE float4 joined(float4 a, float4 b) { return LARGEST ? fmax(a, b) : a + b; }

// Of the lanes of all items.
INLINE float result_of(float4 parts, float factor, local float* shared) {
    parts = joined(parts, parts.zwxy);
    const float all = over_group(joined(parts, parts.yxwz).x, LARGEST, shared);
    return LARGEST ? all : all * factor;
}

#ifdef ALONG_ROWS
// The mask has the lanes of a row's last four that lie within it.
kernel void ENTRY(global const Stored* in, global Stored* out, float factor, Sizes s, int4 mask, local float* shared) {
    in += ITEM_PLANE * s.in_plane + ITEM_Y * s.in_pitch;
    float4 parts = NEUTRAL;
    for (int x = 4 * get_local_id(0); x < s.w; x += 4 * get_local_size(0))
        parts = joined(parts, x + 4 < s.w ? load4(in + x) : select((float4)NEUTRAL, load4(in + x), mask));
    const float result = result_of(parts, factor, shared);
    if (get_local_id(0) == 0) store1(result, out + ITEM_PLANE * s.out_plane + ITEM_Y * s.out_pitch);
}

#else
// The second work index runs through channels and items.
kernel void ENTRY(global const Stored* in, global Stored* out, float factor, Sizes s) {
    local float shared[LARGEST_GROUP];
    const int fours = (s.w + 3) / 4;
    float4 parts = NEUTRAL;
    for (int z = 0; z < s.depth; ++z) {
        global const Stored* const plane = in + (ITEM_Y * s.depth + z) * s.in_plane;
        for (int i = get_local_id(0); i < fours * s.h; i += get_local_size(0))
            parts = joined(parts, load4_within(plane + i / fours * s.in_pitch, i % fours * 4, s.w, NEUTRAL));
    }
    const float result = result_of(parts, factor, shared);
    if (get_local_id(0) == 0) store1(result, out + ITEM_Y * s.out_plane);
}
#endif
