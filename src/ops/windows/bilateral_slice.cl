// A work item computes one element: a row of the matrix that it finds in the grid, times the image's pixel.
typedef struct {
    int image_pitch, image_plane, image_c, guide_pitch, guide_plane, grid_pitch, grid_plane, out_pitch, out_plane;
    int grid_depth, grid_h, grid_w;
    int terms, coefficients, spare[2];         // of a row of a matrix, and of all its rows
} Sizes;

// The two cells around a place along one axis, as offsets, and how far it lies towards the second.
typedef struct {
    int first, second;
    float beyond;
} Between;

// `part` is the share of the axis, 0 … 1.
INLINE Between between(float part, int cells, int step) {
    const float place = bounded(part * cells - 0.5f), before = floor(place);
    const Between found = {clamp((int)before, 0, cells - 1) * step, clamp((int)before + 1, 0, cells - 1) * step,
                           place - before};
    return found;
}

INLINE float along_row(global const Stored* row, Between x) {
    return mix(load1(row + x.first), load1(row + x.second), x.beyond);
}

INLINE float in_level(global const Stored* level, Between x, Between y) {
    return mix(along_row(level + y.first, x), along_row(level + y.second, x), y.beyond);
}

kernel void ENTRY(global const Stored* image, global const Stored* guide, global const Stored* grid, global Stored* out,
                  Sizes s, float2 per_pixel) {
    const Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, 1, s.coefficients / s.terms);
    const float level = bounded(load1(guide + at.n * s.guide_plane + at.y * s.guide_pitch + at.x));
    const Between x = between((at.x + 0.5f) * per_pixel.x, s.grid_w, 1);
    const Between y = between((at.y + 0.5f) * per_pixel.y, s.grid_h, s.grid_pitch);
    const Between z = between(level, s.grid_depth, s.grid_plane);
    image += at.n * s.image_c * s.image_plane + at.y * s.image_pitch + at.x;
    float sum = 0.0f;
    for (int c = 0; c < s.terms; ++c) {
        global const Stored* const levels = grid + (ITEM_PLANE * s.terms + c) * s.grid_depth * s.grid_plane;
        const float coefficient = mix(in_level(levels + z.first, x, y), in_level(levels + z.second, x, y), z.beyond);
        sum += c < s.image_c ? coefficient * load1(image + c * s.image_plane) : coefficient;
    }
    store1(sum, out + ITEM_PLANE * s.out_plane + at.y * s.out_pitch + at.x);
}
