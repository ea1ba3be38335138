// A work item computes one element: the input's channel at the place that the grid names, along two AXES or three.
#define NEAREST 1                              // a layer's sampling, and
#define ZEROS 0                                // what lies outside
#define REFLECTION 2

typedef struct {
    int in_w, in_h, in_d, in_c, in_pitch, in_plane, out_h, out_d, out_c, out_pitch, out_plane, grid_pitch, grid_plane;
    int align_corners, sampling, outside;
} Sizes;

// Two samples along one axis. One outside the input has the place of the nearest, and no weight.
typedef struct {
    int2 places;
    float2 weights;
} Taps;

INLINE Taps taps_for(float coordinate, int size, Sizes s) {
    const float first = s.align_corners ? 0.0f : -0.5f, span = s.align_corners ? size - 1 : size;
    float part = (bounded(coordinate) + 1.0f) * 0.5f;      // of the way from edge to edge
    if (s.outside == REFLECTION) part = fabs(part - 2.0f * rint(0.5f * part));
    float place = bounded(first + part * span);
    if (s.outside != ZEROS) place = clamp(place, 0.0f, (float)(size - 1));
    if (s.sampling == NEAREST) place = rint(place);
    const float before = floor(place), beyond = place - before;
    const int2 places = (int)before + (int2)(0, 1), inside = clamp(places, (int2)0, (int2)(size - 1));
    const Taps taps = {inside, select((float2)0.0f, (float2)(1.0f - beyond, beyond), inside == places)};
    return taps;
}

kernel void ENTRY(global const Stored* in, global Stored* out, global const Stored* grid, Sizes s) {
    const Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, s.out_d, s.out_c);
    grid += ((at.n * s.out_d + at.z) * s.out_h + at.y) * s.grid_plane + at.x * s.grid_pitch;
    const Taps one_slice = {(int2)0, (float2)(1.0f, 0.0f)};
    const Taps across = taps_for(load1(grid), s.in_w, s), down = taps_for(load1(grid + 1), s.in_h, s);
    const Taps deep = AXES == 3 ? taps_for(load1(grid + 2), s.in_d, s) : one_slice;
    float sum = 0.0f;
    UNROLLED for (int corner = 0; corner < 1 << AXES; ++corner) {
#define TAP(pair, axis) (corner >> axis & 1 ? pair.y : pair.x)
        const Place from = {TAP(across.places, 0), TAP(down.places, 1), TAP(deep.places, 2), at.c, at.n};
        const float weight = TAP(across.weights, 0) * TAP(down.weights, 1) * TAP(deep.weights, 2);
        if (weight != 0.0f) sum += weight * load1(in + offset_of(from, s.in_d, s.in_c, s.in_pitch, s.in_plane));
    }
    store1(sum, out + offset_of(at, s.out_d, s.out_c, s.out_pitch, s.out_plane));
}
