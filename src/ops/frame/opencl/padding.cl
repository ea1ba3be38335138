// A work item writes one element of a plane that has got a border, or lost it; for ITEM_C channels.
//
// BORDER is CONSTANT, REFLECT (3 2 | 1 2 3), SYMMETRIC (2 1 | 1 2 3), REPLICATE or REMOVE.
// A VOLUME gets one along D too.
#define CONSTANT 0
#define REFLECT 1
#define SYMMETRIC 2
#define REPLICATE 3
#define REMOVE 4

typedef struct {
#ifdef VOLUME
    int from_w, from_h, from_d, from_pitch, from_plane, to_d, to_pitch, to_plane;
    int left, right, top, bottom, front, back, spare[2];
#else
    int from_w, from_h, from_pitch, from_plane, to_pitch, to_plane, left, top;
#endif
} Sizes;

// The sample that stands for number i.
INLINE int sample_for(int i, int size) {
    if (i >= 0 && i < size) return i;
    if (BORDER == CONSTANT) return -1;
    if (BORDER == REPLICATE || size == 1) return clamp(i, 0, size - 1);
    const int period = BORDER == REFLECT ? 2 * size - 2 : 2 * size, turned = (i % period + period) % period;
    return turned < size ? turned : BORDER == REFLECT ? period - turned : period - 1 - turned;
}

kernel void ENTRY(global const Bits* from, global Bits* to, float value, Sizes s
#if ITEM_C > 1
                  , int2 channels_and_depth
#endif
) {
    const int shift = BORDER == REMOVE ? 1 : -1;
    const int x = sample_for(ITEM_X + shift * s.left, s.from_w), y = sample_for(ITEM_Y + shift * s.top, s.from_h);
    from += y * s.from_pitch + x;
    to += ITEM_Y * s.to_pitch + ITEM_X;
#if ITEM_C > 1
    const int channels = channels_and_depth.x, depth = channels_and_depth.y;
    const Place at = place_of(0, 0, ITEM_PLANE, depth, (channels + ITEM_C - 1) / ITEM_C);
    for (int c = at.c * ITEM_C; c < min(channels, (at.c + 1) * ITEM_C); ++c) {
        const int plane = (at.n * channels + c) * depth + at.z;
        to[plane * s.to_plane] = from[plane * s.from_plane];
    }
#else
    to += ITEM_PLANE * s.to_plane;
#ifdef VOLUME
    const int z = sample_for(ITEM_PLANE % s.to_d - s.front, s.from_d);
    const int plane = z < 0 ? -1 : ITEM_PLANE / s.to_d * s.from_d + z;
#else
    const int plane = ITEM_PLANE;
#endif
    if (x >= 0 && x < s.from_w && y >= 0 && y < s.from_h && plane >= 0) *to = from[plane * s.from_plane];
    else store1(value, (global Stored*)to);
#endif
}
