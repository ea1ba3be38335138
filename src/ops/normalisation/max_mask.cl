// 1 in every channel that holds the largest value of its place, 0 in the others.
typedef struct {
    int in_pitch, in_plane, out_pitch, out_plane;
} Sizes;

kernel void ENTRY(global const Stored* in, global Stored* out, Sizes s, int2 channels_and_depth) {
    const int channels = channels_and_depth.x, depth = channels_and_depth.y;
    const Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, depth, channels);
    if (at.c) return;
    const Channels all = channels_at(in, at, depth, channels, s.in_pitch, s.in_plane);
    const float4 largest = largest_of(all, 1);
    out += offset_of(at, depth, channels, s.out_pitch, s.out_plane);
    for (int c = 0; c < channels; ++c)
        store4(select((float4)0, (float4)1, channel(all, c) == largest), out + c * depth * s.out_plane);
}
