// A work item computes 4 × ITEM_H elements of A · B. An operand's single item, or channel, serves all.
typedef struct {
    int terms, a_pitch, a_plane, depth, channels, out_pitch, out_plane, b_pitch, b_plane;
    int slopes_pitch, slopes_plane, activation;
    int a_items, a_channels, b_items, b_channels;
} Sizes;

kernel void ENTRY(global const Stored* a, global Stored* out, global const Stored* b, global const Stored* slopes,
                  float bound, Sizes s) {
    const Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, s.depth, s.channels);
    const Place in_a = {0, at.y, at.z, at.c % s.a_channels, at.n % s.a_items};
    const Place in_b = {at.x, 0, at.z, at.c % s.b_channels, at.n % s.b_items};
    a += offset_of(in_a, s.depth, s.a_channels, s.a_pitch, s.a_plane);
    b += offset_of(in_b, s.depth, s.b_channels, s.b_pitch, s.b_plane);
    float4 sums[ITEM_H] = {0};
    for (int k = 0; k < s.terms; ++k) {
        const float4 row = load4(b + k * s.b_pitch);
        UNROLLED for (int r = 0; r < ITEM_H; ++r) sums[r] = MAD((float4)load1(a + r * s.a_pitch + k), row, sums[r]);
    }
    out += offset_of(at, s.depth, s.channels, s.out_pitch, s.out_plane);
    UNROLLED for (int r = 0; r < ITEM_H; ++r)
        store4(activated(sums[r], s.activation, bound, slopes, at.c * s.slopes_plane), out + r * s.out_pitch);
}
