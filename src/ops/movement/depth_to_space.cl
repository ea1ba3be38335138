// A work item writes one output element; where blocks are 2 × 2 (ITEM_W is 8), those of four blocks side by side.
typedef struct {
    int in_c, in_pitch, in_plane, out_c, out_pitch, out_plane;
    int order, block;                          // order 1: an output channel's places follow one another in the input
} Sizes;

// The input's plane for a place in the blocks of the item's output plane.
INLINE int plane_for(int place, int places, Sizes s) {
    const int c = ITEM_PLANE % s.out_c, n = ITEM_PLANE / s.out_c;
    return (n * s.in_c + (s.order == 1 ? c * places + place : place * s.out_c + c)) * s.in_plane;
}

kernel void ENTRY(global const Bits* in, global Bits* out, Sizes s) {
    const int x = ITEM_X, y = ITEM_Y;
    out += ITEM_PLANE * s.out_plane + y * s.out_pitch + x;
#if ITEM_W == 8
    in += y / 2 * s.in_pitch + x / 2;
    for (int row = 0; row < 2; ++row, out += s.out_pitch) {
        const Bits4 even = vload4(0, in + plane_for(2 * row, 4, s)), odd = vload4(0, in + plane_for(2 * row + 1, 4, s));
        vstore4((Bits4)(even.x, odd.x, even.y, odd.y), 0, out);
        if (x + 4 < s.out_pitch) vstore4((Bits4)(even.z, odd.z, even.w, odd.w), 1, out);
    }
#else
    const int place = y % s.block * s.block + x % s.block;
    *out = in[plane_for(place, s.block * s.block, s) + y / s.block * s.in_pitch + x / s.block];
#endif
}
