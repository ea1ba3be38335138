// A work item writes the boxes of one place of the map, and their variances.
//
// A first maximum of 0 stands for none. Where a place has fewer boxes than the layer says, each row of the map ends in
// zeros; of more, the rest is dropped.
#define EDGES 4
#define NEGLIGIBLE 1e-6f

typedef struct {
    int min_sizes, max_sizes, ratios, out_w, out_h, out_c, out_pitch, out_plane;
    int map_w, map_h, image_w, image_h, unused, clip, boxes, spare;
} Sizes;

typedef struct {
    float step_w, step_h, centre_offset, variances[EDGES], spare;
} Geometry;

INLINE void store_box(float4 edges, global Stored* out, int box, Sizes s) {
    const float each[] = {edges.x, edges.y, edges.z, edges.w};
    UNROLLED for (int i = 0; i < EDGES; ++i) store1(each[i], out + (box * EDGES + i) * s.out_pitch);
}

// Writes box number `next`, if that lies before the end. Returns the following number.
INLINE int add_box(float width, float height, global Stored* out, int next, int end, Sizes s, Geometry g) {
    const float2 centre = ((float2)(ITEM_X, ITEM_Y) + g.centre_offset) * (float2)(g.step_w, g.step_h);
    const float2 reach = (float2)(width, height) / 2, image = (float2)(s.image_w, s.image_h);
    const float4 edges = (float4)(centre - reach, centre + reach) / image.xyxy;
    if (next < end) store_box(s.clip ? fmin(fmax(edges, 0.0f), 1.0f) : edges, out, next, s);
    return next + 1;
}

INLINE bool is_oblong(float ratio) { return fabs(ratio - 1) >= NEGLIGIBLE; }

kernel void ENTRY(global const Stored* min_sizes, global const Stored* max_sizes, global const Stored* ratios,
                  global Stored* out, Sizes s, Geometry g) {
    const bool between = s.max_sizes >= s.min_sizes && load1(max_sizes) > 0;
    int of_a_size = 1 + between;
    for (int j = 0; j < s.ratios; ++j) of_a_size += is_oblong(load1(ratios + j));
    const int count = min(s.min_sizes * of_a_size, s.boxes), missing = s.boxes - count;
    out += ITEM_Y * s.map_w * s.boxes * EDGES * s.out_pitch;

    int next = ITEM_X * count;
    const int end = next + count;
    for (int k = 0; k < s.min_sizes; ++k) {
        const float size = load1(min_sizes + k);
        next = add_box(size, size, out, next, end, s, g);
        if (between) {
            const float side = sqrt(size * load1(max_sizes + k));
            next = add_box(side, side, out, next, end, s, g);
        }
        for (int j = 0; j < s.ratios; ++j) {
            const float ratio = load1(ratios + j);
            if (is_oblong(ratio)) next = add_box(size * sqrt(ratio), size / sqrt(ratio), out, next, end, s, g);
        }
    }
    for (int i = 0; i < missing; ++i) store_box((float4)0, out, s.map_w * count + ITEM_X * missing + i, s);
    const float4 variances = (float4)(g.variances[0], g.variances[1], g.variances[2], g.variances[3]);
    for (int i = 0; i < s.boxes; ++i) store_box(variances, out + s.out_plane, ITEM_X * s.boxes + i, s);
}
