// Divides the channels at each place by their sum; or, BY_LARGEST, by their largest, and then drops the small ones.
typedef struct {
    int channels, in_pitch, in_plane, out_channels, out_pitch, out_plane, depth, spare;
} Sizes;

kernel void ENTRY(global const Stored* in, global Stored* out,
#ifdef BY_LARGEST
                  float threshold,
#endif
                  float epsilon, Sizes s) {
    const Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, s.depth, s.channels);
    if (at.c) return;
    const Channels all = channels_at(in, at, s.depth, s.channels, s.in_pitch, s.in_plane);
#ifdef BY_LARGEST
    const float4 divisor = largest_of(all, 1) + epsilon;
#else
    const float4 divisor = sum_of(all, false) + epsilon;
#endif
    out += offset_of(at, s.depth, s.channels, s.out_pitch, s.out_plane);
    for (int c = 0; c < s.channels; ++c) {
        float4 share = channel(all, c) / divisor;
#ifdef BY_LARGEST
        share = select((float4)0, share, share > threshold);
#endif
        store4(share, out + c * s.depth * s.out_plane);
    }
}
