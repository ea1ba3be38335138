// A work item moves ITEM_W elements of a row from a part to the output, and activates them.
//
// The kernel of the first seam covers the first two parts, in the output's places; every later one covers its part
// alone. Along W its work begins at a multiple of 4 before the part: those columns are written already.
typedef struct {
    int part_w;
    int first_h, first_d, first_c, first_n, first_pitch, first_plane;
    int part_d, part_c, part_pitch, part_plane;
    int out_d, out_c, out_pitch, out_plane;
    int activation;
} Sizes;

typedef struct {
    Place part;                                // where the part begins in the output
    int work_d, work_c, number;
} Seam;

kernel void ENTRY(global const Stored* first, global const Stored* part, global Stored* out,
                  global const Stored* slopes, float bound, Sizes s, Seam seam) {
    Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, seam.work_d, seam.work_c);
    if (seam.number > 0) {
        at.x -= seam.part.x % 4;
        at = moved(at, seam.part, 1);
    }
    const Place inner = moved(at, seam.part, -1);
    const bool before = (inner.x | inner.y | inner.z | inner.c | inner.n) < 0;
    if (before && seam.number > 0) return;
    global const Stored* const from = before ? first + offset_of(at, s.first_d, s.first_c, s.first_pitch, s.first_plane)
                                             : part + offset_of(inner, s.part_d, s.part_c, s.part_pitch, s.part_plane);
    const float4 values = ITEM_W == 4 ? load4(from) : (float4)load1(from);
    store_lanes(activated(values, s.activation, bound, slopes, at.c),
                out + offset_of(at, s.out_d, s.out_c, s.out_pitch, s.out_plane), ITEM_W);
}
