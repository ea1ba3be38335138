// Exponentials along AXIS (C, H or W), divided by their sum. The largest value is taken off first: they would overflow.
#define C 1
#define H 2
#define W 3

typedef struct {
    int w, h, depth, channels, pitch, plane;
} Tensor;

typedef struct {
    Tensor in, out;
    int spare[4];
} Sizes;

INLINE int offset_in(Tensor t, Place at) { return offset_of(at, t.depth, t.channels, t.pitch, t.plane); }

#ifdef IN_GROUPS
// A work group takes a row.
kernel void ENTRY(global const Stored* in, global Stored* out, Sizes s) {
    local float shared[LARGEST_GROUP];
    const Place row = place_of(0, ITEM_Y, ITEM_PLANE, s.in.depth, s.in.channels);
    const int first = 4 * get_local_id(0), step = 4 * get_local_size(0);
    in += offset_in(s.in, row);
    out += offset_in(s.out, row);

    float4 most = -FLT_MAX, sums = 0;
    for (int x = first; x < s.in.w; x += step) most = fmax(most, load4_within(in, x, s.in.w, -FLT_MAX));
    const float largest = over_group(fmax(fmax(most.x, most.y), fmax(most.z, most.w)), true, shared);
    for (int x = first; x < s.in.w; x += step)
        sums += select((float4)0, exp(load4_within(in, x, s.in.w, largest) - largest), x + LANES < s.in.w);
    const float sum = over_group(sums.x + sums.y + sums.z + sums.w, false, shared);
    for (int x = first; x < s.in.w; x += step)
        store4(exp(load4_within(in, x, s.in.w, largest) - largest) / sum, out + x);
}

#else
INLINE int step_along(Tensor t) { return AXIS == C ? t.depth * t.plane : AXIS == H ? t.pitch : 1; }
INLINE float4 load_lanes(global const Stored* from) { return ITEM_W == 4 ? load4(from) : (float4)load1(from); }

// The work item at the axis' start takes all of it, for ITEM_W columns; the others have nothing to do.
kernel void ENTRY(global const Stored* in, global Stored* out, Sizes s) {
    const Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, s.in.depth, s.in.channels);
    if (AXIS == C ? at.c : AXIS == H ? at.y : at.x) return;
    const int count = AXIS == C ? s.in.channels : AXIS == H ? s.in.h : s.in.w, step = step_along(s.in);
    in += offset_in(s.in, at);
    out += offset_in(s.out, at);

    float4 largest = -FLT_MAX, sum = 0;
    for (int i = 0; i < count; ++i) largest = fmax(largest, load_lanes(in + i * step));
    for (int i = 0; i < count; ++i) sum += exp(load_lanes(in + i * step) - largest);
    for (int i = 0; i < count; ++i)
        store_lanes(exp(load_lanes(in + i * step) - largest) / sum, out + i * step_along(s.out), ITEM_W);
}
#endif
