// A work item fills its places of the output, each with the element of the input that the kernel's rule names.
//
// A rule has its PARAMETERS, among them `s` with the output's pitches, and SOURCES(at, x): the offsets in the input for
// the columns x of the row at `at`. It is asked only about places within the output.
#if ITEM_W == 1
#define Columns int
#define to_columns convert_int
#define to_floats convert_float
#else
#define Columns int4
#define to_columns convert_int4
#define to_floats convert_float4
#endif

// Oclgrind takes a whole number beside a vector for its first lane only.
INLINE Columns at_most(Columns x, int most) { return min(x, (Columns)most); }

typedef struct {
    int w, h, d, c;
} Geometry;

#define BOTH_SIDES int in_d, in_c, in_pitch, in_plane, out_d, out_c, out_pitch, out_plane
#define PITCHES int in_pitch, in_plane, out_pitch, out_plane
#define ROW(n, c, z, y) ((((n) * s.in_c + (c)) * s.in_d + (z)) * s.in_plane + (y) * s.in_pitch)
// For rules that keep N, C and D.
#define PLANE(at) (((at.n * whole.c + at.c) * whole.d + at.z) * s.in_plane)

#if defined(STRIDED)
typedef struct { BOTH_SIDES; } Sizes;
typedef struct { int n, c, y, x, z; } ByDimension;
typedef struct {
    ByDimension begin, step;
    int in_h, in_w, spare[4];
} Cuts;
#define PARAMETERS Sizes s, Cuts cuts
#define SOURCES(at, x) strided(at, x, s, cuts)

INLINE Columns strided(Place at, Columns x, Sizes s, Cuts cuts) {
    const ByDimension begin = cuts.begin, step = cuts.step;
    const int y = min(begin.y + at.y * step.y, cuts.in_h - 1);
    return ROW(begin.n + at.n * step.n, begin.c + at.c * step.c, begin.z + at.z * step.z, y) +
           at_most(begin.x + x * step.x, cuts.in_w - 1);
}

#elif defined(PERMUTE)
typedef struct {
    BOTH_SIDES;
    int order[5], axes, spare[2];
} Sizes;
#define SOURCES(at, x) permuted(at, x, s)

// Of an axis of the input. Four axes count without D.
INLINE int step_along(int axis, Sizes s) {
    if (s.axes != 5 && axis >= 2) ++axis;
    return ROW(axis == 0, axis == 1, axis == 2, axis == 3) + (axis == 4);
}

INLINE Columns permuted(Place at, Columns x, Sizes s) {
    const int outer = at.n * step_along(s.order[0], s) + at.c * step_along(s.order[1], s);
    if (s.axes != 5)
        return outer + at.z * s.in_plane + at.y * step_along(s.order[2], s) + x * step_along(s.order[3], s);
    return outer + at.z * step_along(s.order[2], s) + at.y * step_along(s.order[3], s) + x * step_along(s.order[4], s);
}

#elif defined(SWAP_PLANES)
// Two neighbouring axes of the input, behind which so many planes stay together.
typedef struct {
    PITCHES;
    int inner, outer, together, spare;
} Sizes;
#define SOURCES(at, x) (swapped_plane(ITEM_PLANE, s) * s.in_plane + at.y * s.in_pitch + x)

INLINE int swapped_plane(int plane, Sizes s) {
    const int group = plane / s.together, cell = group % (s.inner * s.outer);
    return (group - cell + cell % s.outer * s.inner + cell / s.outer) * s.together + plane % s.together;
}

#elif defined(SWAP_ROWS)
typedef struct {
    PITCHES;
    int in_w, in_h, spare[2];
} Sizes;
#define SOURCES(at, x) (PLANE(at) + x * s.in_pitch + at.y)

#elif defined(CHANNELS_LAST)
// A reshape: elements count as N, C, D, H, W, or with CHANNELS_LAST as N, D, H, W, C.
typedef struct {
    int in_w, in_h, in_d, in_c, in_n, in_pitch, in_plane, out_w, out_h, out_d, out_c, out_n, out_pitch, out_plane;
    int spare[2];
} Sizes;
#define SOURCES(at, x) reshaped(at, x, s)

INLINE Columns reshaped(Place at, Columns x, Sizes s) {
    if (!CHANNELS_LAST) {
        const Columns element = (ITEM_PLANE * s.out_h + at.y) * s.out_w + x, row = element / s.in_w;
        return row / s.in_h * s.in_plane + row % s.in_h * s.in_pitch + element % s.in_w;
    }
    const Columns element = (((at.n * s.out_d + at.z) * s.out_h + at.y) * s.out_w + x) * s.out_c + at.c;
    const Columns pixel = element / s.in_c, row = pixel / s.in_w, slice = row / s.in_h;
    return ROW(slice / s.in_d, element % s.in_c, slice % s.in_d, row % s.in_h) + pixel % s.in_w;
}

#elif defined(TILE)
typedef struct {
    int in_w, in_h, in_d, in_c, in_n, in_pitch, in_plane, out_d, out_c, out_pitch, out_plane, spare[5];
} Sizes;
#define SOURCES(at, x) tiled(at, x, s)

// Divisions are slow, and seldom needed.
INLINE int wrapped(int i, int size) { return i < size ? i : i % size; }

INLINE Columns tiled(Place at, Columns x, Sizes s) {
    const int first = wrapped(at.x, s.in_w);
    return ROW(wrapped(at.n, s.in_n), wrapped(at.c, s.in_c), wrapped(at.z, s.in_d), wrapped(at.y, s.in_h)) +
           (first + ITEM_W <= s.in_w ? x - at.x + first : x % s.in_w);
}

#elif defined(BLOCK)
// Space to depth. Order 1: the places of an input's channel follow one another in the output.
typedef struct {
    int in_c, in_pitch, in_plane, out_c, out_pitch, out_plane, order, block;
} Sizes;
#define SOURCES(at, x) from_blocks(at, x, s)

INLINE Columns from_blocks(Place at, Columns x, Sizes s) {
    const int places = BLOCK * BLOCK, place = s.order == 1 ? at.c % places : at.c / s.in_c;
    const int c = s.order == 1 ? at.c / places : at.c % s.in_c;
    return (at.n * s.in_c + c) * s.in_plane + (at.y * BLOCK + place / BLOCK) * s.in_pitch + x * BLOCK + place % BLOCK;
}

#elif defined(UPSAMPLE)
typedef struct {
    int in_pitch, in_plane, out_w, out_h, out_pitch, out_plane, factors[2];
} Sizes;
#define PARAMETERS float scale, Sizes s
#define SOURCES(at, x) (PLANE(at) + at.y / UPSAMPLE * s.in_pitch + x / UPSAMPLE)

INLINE float4 values_at(global const Stored* in, Columns from) {
    return (float4)(load1(in + from.x), load1(in + from.y), load1(in + from.z), load1(in + from.w));
}

#elif defined(UPSAMPLE_VOLUME)
typedef struct {
    int in_w, in_h, in_d, in_c, in_pitch, in_plane, out_w, out_h, out_d, out_c, out_pitch, out_plane, factors[3], spare;
} Sizes;
#define SOURCES(at, x) (ROW(at.n, at.c, at.z / UPSAMPLE_VOLUME, at.y / UPSAMPLE_VOLUME) + x / UPSAMPLE_VOLUME)

#elif defined(EXPAND)
typedef struct { BOTH_SIDES; } Sizes;
#define PARAMETERS float value, Sizes s
#define SOURCES(at, x) (ROW(at.n, at.c, at.z, at.y) + x)

#elif defined(NEAREST)
typedef struct {
    PITCHES;
    int in_the_middle, rounds, in_w, in_h;
} Sizes;
#define PARAMETERS Sizes s, float2 steps
#define SOURCES(at, x) (PLANE(at) + nearest(at.y, steps.y, s.in_h, s) * s.in_pitch + nearest(x, steps.x, s.in_w, s))

INLINE Columns nearest(Columns i, float step, int size, Sizes s) {
    if (s.in_the_middle) return at_most(to_columns((to_floats(i) + 0.5f) * step), size - 1);
    return at_most(to_columns(s.rounds ? round(to_floats(i) * step) : to_floats(i) * step), size - 1);
}

#elif defined(GATHER)
typedef struct {
    BOTH_SIDES;
    int indices_pitch, indices_plane, channels_last, axis, real_indices, axes, is_list;
    int length;                                // of the input's axis
} Sizes;
#define PARAMETERS global const int* indices, Sizes s, Geometry of_indices
#define SOURCES(at, x) gathered(at, indices, s, of_indices)

// The axis counts N, C, H, W. A list is the first indices, in the order of their tensor's elements.
INLINE int gathered(Place at, global const int* indices, Sizes s, Geometry of_indices) {
    int offset = offset_of(at, 1, of_indices.c, s.indices_pitch, s.indices_plane);
    if (s.is_list) {
        const int k = s.axis == 0 ? at.n : s.axis == 1 ? at.c : s.axis == 2 ? at.y : at.x, row = k / of_indices.w;
        offset = row / of_indices.h * s.indices_plane + row % of_indices.h * s.indices_pitch + k % of_indices.w;
    }
    const int named = s.real_indices ? (int)bounded(load1((global const Stored*)indices + offset)) : indices[offset];
    const int i = clamp(named, 0, s.length - 1);
    return ROW(s.axis == 0 ? i : at.n, s.axis == 1 ? i : at.c, 0, s.axis == 2 ? i : at.y) + (s.axis == 3 ? i : at.x);
}
#endif

#ifndef PARAMETERS
#define PARAMETERS Sizes s
#endif

INLINE void move(global const Bits* in, Columns from, global Bits* to) {
#if ITEM_W == 1
    *to = in[from];
#else
    if (from.y == from.x + 1 && from.z == from.x + 2 && from.w == from.x + 3)
        vstore4(vload4(0, in + from.x), 0, to);
    else
        vstore4((Bits4)(in[from.x], in[from.y], in[from.z], in[from.w]), 0, to);
#endif
}

kernel void ENTRY(global const Bits* in, global Bits* out, PARAMETERS, Geometry whole) {
    const int slices = (whole.d + ITEM_D - 1) / ITEM_D, channels = (whole.c + ITEM_C - 1) / ITEM_C;
    const Place item = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, slices, channels);
    const int fours = (ITEM_W + 3) / 4;
    UNROLLED for (int i = 0; i < fours * ITEM_H * ITEM_D * ITEM_C; ++i) {
        const Place step = place_of(i % fours * 4, i / fours % ITEM_H, i / fours / ITEM_H, ITEM_D, ITEM_C);
        const Place at = {item.x + step.x, item.y + step.y, item.z * ITEM_D + step.z, item.c * ITEM_C + step.c, item.n};
        if (i > 0 && (at.x >= whole.w || at.y >= whole.h || at.z >= whole.d || at.c >= whole.c)) continue;
        global Bits* const to = out + offset_of(at, whole.d, whole.c, s.out_pitch, s.out_plane);
#if ITEM_W == 1
        const Columns x = at.x;
#else
        const Columns x = at_most(at.x + LANES, whole.w - 1);
#endif
#ifdef EXPAND
        if (at.c >= s.in_c) {
            store4((float4)value, (global Stored*)to);
            continue;
        }
#endif
#ifdef UPSAMPLE
        if (scale != 1.0f) {
            store4(scale * values_at((global const Stored*)in, SOURCES(at, x)), (global Stored*)to);
            continue;
        }
#endif
        move(in, SOURCES(at, x), to);
    }
}
