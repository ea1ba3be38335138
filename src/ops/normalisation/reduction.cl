// The sum of the channels times a factor; with a SIGN of 1 their largest, with −1 their smallest.
typedef struct {
    int w, h, depth, channels, in_pitch, in_plane, out_pitch, out_plane;
} Sizes;

kernel void ENTRY(global const Stored* in, global Stored* out, float factor, Sizes s) {
    const Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, s.depth, 1);
    const Channels all = channels_at(in, at, s.depth, s.channels, s.in_pitch, s.in_plane);
    store4(SIGN ? largest_of(all, SIGN) : sum_of(all, false) * factor,
           out + offset_of(at, s.depth, 1, s.out_pitch, s.out_plane));
}
