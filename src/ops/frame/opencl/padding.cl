// A work item writes one element of a plane that has got a border, or lost it; for ITEM_C channels.
//
// BORDER is CONSTANT, REFLECT (3 2 | 1 2 3), SYMMETRIC (2 1 | 1 2 3), REPLICATE or REMOVE.
#define CONSTANT 0
#define REFLECT 1
#define SYMMETRIC 2
#define REPLICATE 3
#define REMOVE 4

typedef struct {
    int from_w, from_h, from_pitch, from_plane, to_pitch, to_plane, left, top;
} Sizes;

// The sample that stands for number i.
INLINE int sample_for(int i, int size) {
    if (i >= 0 && i < size) return i;
    if (BORDER == CONSTANT) return -1;
    if (size == 1 || BORDER == REPLICATE) return clamp(i, 0, size - 1);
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
    if (x >= 0 && x < s.from_w && y >= 0 && y < s.from_h) *to = from[ITEM_PLANE * s.from_plane];
    else store1(value, (global Stored*)to);
#endif
}
