// The mean, and 1 / √(variance + epsilon). A work group takes a group of planes; with OF_ROWS a work item takes a row.
//
// The variance is taken about the mean, in a second pass: squares of values far from 0 would drown it.
typedef struct {
    int w, h, pitch, plane, means_plane, factors_plane, planes, spare;
} Sizes;

#ifdef OF_ROWS
#define SUM_OF_ALL(own) (own)
#else
#define SUM_OF_ALL(own) over_group(own, false, shared)
#endif

// Of x − centre, or of its squares: every step-th four of so many rows, from the first on.
INLINE float own_sum(global const Stored* in, int rows, int first, int step, float centre, bool squares, Sizes s) {
    const int fours = (s.w + 3) / 4;
    float4 parts = 0;
    for (int i = first; i < rows * fours; i += step) {
        const int row = i / fours, x = i % fours * 4;
        const float4 off = load4_within(in + row / s.h * s.plane + row % s.h * s.pitch, x, s.w, centre) - centre;
        parts += squares ? off * off : off;
    }
    return parts.x + parts.y + parts.z + parts.w;
}

kernel void ENTRY(global const Stored* in, global float* means, global float* factors, float epsilon, Sizes s) {
#ifdef OF_ROWS
    const int rows = 1, first = 0, step = 1, place = ITEM_X;
    in += ITEM_Y * s.plane + ITEM_X * s.pitch;
#else
    local float shared[LARGEST_GROUP];
    const int rows = s.planes * s.h, first = get_local_id(0), step = get_local_size(0), place = 0;
    in += ITEM_Y * s.planes * s.plane;
#endif
    const float count = (float)rows * s.w;
    const float mean = SUM_OF_ALL(own_sum(in, rows, first, step, 0, false, s)) / count;
    const float variance = SUM_OF_ALL(own_sum(in, rows, first, step, mean, true, s)) / count;
    if (first) return;
    means[ITEM_Y * s.means_plane + place] = mean;
    factors[ITEM_Y * s.factors_plane + place] = rsqrt(variance + epsilon);
}
