// A work item computes one place of one shift.
typedef struct {
    int a_pitch, a_plane, b_pitch, b_plane, out_pitch, out_plane, channels, out_channels, shifts, step, spare[6];
} Sizes;

kernel void ENTRY(global const Stored* a, global const Stored* b, global Stored* out, Sizes s) {
    const Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, 1, s.out_channels);
    const int step = max(1, s.step);
    float sum = 0;
    if (at.c <= at.x / step) {
        a += at.n * s.channels * s.a_plane + at.y * s.a_pitch + at.x;
        b += at.n * s.channels * s.b_plane + at.y * s.b_pitch + at.x - at.c * step;
        for (int c = 0; c < s.channels; ++c) sum = MAD(load1(a + c * s.a_plane), load1(b + c * s.b_plane), sum);
    }
    store1(sum / s.channels, out + offset_of(at, 1, s.out_channels, s.out_pitch, s.out_plane));
}
