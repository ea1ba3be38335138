// A work item moves four elements of a row from the input to a piece.
//
// The kernel of the first cut covers the first two pieces, in the input's places; every later one covers its piece
// alone. Along W the four may lie on both sides of the cut, or end with the piece.
typedef struct {
    int first_w, first_h, first_d, first_c, first_n, first_pitch, first_plane;
    int in_d, in_c, in_pitch, in_plane;
    int piece_d, piece_c, piece_pitch, piece_plane, piece_w;
} Sizes;

typedef struct {
    Place piece;                               // where the piece begins in the input
    int work_d, work_c, number;
} Cut;

kernel void ENTRY(global const Bits* in, global Bits* first, global Bits* piece, Sizes s, Cut cut) {
    const Place own = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, cut.work_d, cut.work_c);
    const Place at = cut.number ? moved(own, cut.piece, 1) : own, inner = moved(at, cut.piece, -1);
    in += offset_of(at, s.in_d, s.in_c, s.in_pitch, s.in_plane);
    const int in_piece = offset_of(inner, s.piece_d, s.piece_c, s.piece_pitch, s.piece_plane);
    const bool before = (inner.x | inner.y | inner.z | inner.c | inner.n) < 0;
    if (before) vstore4(vload4(0, in), 0, first + offset_of(at, s.first_d, s.first_c, s.first_pitch, s.first_plane));
#if ALONG_ROWS
    if (before || inner.x + 4 > s.piece_w) {
        for (int i = max(-inner.x, 0); i < min(s.piece_w - inner.x, 4); ++i) piece[in_piece + i] = in[i];
        return;
    }
#endif
    if (!before) vstore4(vload4(0, in), 0, piece + in_piece);
}
