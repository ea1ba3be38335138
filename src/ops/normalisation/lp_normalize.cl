// Divides the channels at each place by √(the sum of their squares + epsilon).
typedef struct {
    int depth, channels, in_pitch, in_plane, out_pitch, out_plane, spare[2];
} Sizes;

kernel void ENTRY(global const Stored* in, global Stored* out, Sizes s, float2 p_and_epsilon) {
    const Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, s.depth, s.channels);
    if (at.c) return;
    const Channels all = channels_at(in, at, s.depth, s.channels, s.in_pitch, s.in_plane);
    const float4 factor = rsqrt(sum_of(all, true) + p_and_epsilon.y);
    out += offset_of(at, s.depth, s.channels, s.out_pitch, s.out_plane);
    for (int c = 0; c < s.channels; ++c) store4(channel(all, c) * factor, out + c * s.depth * s.out_plane);
}
