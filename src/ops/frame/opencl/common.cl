// What stands before every kernel's source: how elements are stored, loads that stay inside a tensor, activations.
//
// Halves are storage alone; all arithmetic is in floats. The table of kernels defines ENTRY, the kernel's name, and
// ITEM_W, ITEM_H, ITEM_D, ITEM_C, ITEM_N, the elements of a work item. The third work index runs through D, C and N.

#if defined(USE_HALF) || defined(USE_HALF_IO)
#define HALVES 1
#define Stored half
#define Bits ushort                            // for kernels that only move
#define Bits4 ushort4
#define load1(from) vload_half(0, from)
#define load4(from) vload_half4(0, from)
#define store1(value, to) vstore_half(value, 0, to)
#define store4(value, to) vstore_half4(value, 0, to)
#else
#define HALVES 0
#define Stored float
#define Bits uint
#define Bits4 uint4
#define load1(from) (*(from))
#define load4(from) vload4(0, from)
#define store1(value, to) (*(to) = (value))
#define store4(value, to) vstore4(value, 0, to)
#endif

#ifndef MAD
#define MAD mad
#endif
#define INLINE static inline __attribute__((always_inline))
#define UNROLLED _Pragma("unroll")
#define LANES ((int4)(0, 1, 2, 3))

// Where a work item begins.
#define ITEM_X ((int)get_global_id(0) * ITEM_W)
#define ITEM_Y ((int)get_global_id(1) * ITEM_H)
#define ITEM_PLANE ((int)get_global_id(2))

// A place in a tensor.
typedef struct {
    int x, y, z, c, n;
} Place;

INLINE Place place_of(int x, int y, int plane, int depth, int channels) {
    const Place place = {x, y, plane % depth, plane / depth % channels, plane / depth / channels};
    return place;
}

INLINE int offset_of(Place at, int depth, int channels, int pitch, int plane) {
    return ((at.n * channels + at.c) * depth + at.z) * plane + at.y * pitch + at.x;
}

INLINE void put4(float4 values, float* to) { to[0] = values.x, to[1] = values.y, to[2] = values.z, to[3] = values.w; }

// Runs of elements live in registers only where the compiler knows their length in time. Some learn a function's
// parameter too late for that, and see through min() too late: hence the macros.
#define AT_MOST(a, b) ((a) < (b) ? (a) : (b))

// Exactly these elements, in fours where there are as many: a single half is slow to load.
#define load_run(to, from, count) \
    do { \
        global const Stored* const run_ = (from); \
        if (HALVES && (count) >= 4) { \
            UNROLLED for (int i_ = 0; i_ < (count); i_ += 4) \
                put4(load4(run_ + AT_MOST(i_, (count) - 4)), (to) + AT_MOST(i_, (count) - 4)); \
        } else { \
            UNROLLED for (int i_ = 0; i_ < (count); ++i_) (to)[i_] = load1(run_ + i_); \
        } \
    } while (0)

// From column x on, a multiple of 4, and into room for a multiple of 4. What would lie beyond the pitch is anything.
#define load_fours(to, row, x, pitch, count) \
    do { \
        global const Stored* const row_ = (row); \
        const int x_ = (x); \
        UNROLLED for (int i_ = 0; i_ < (count); i_ += 4) put4(load4(row_ + min(x_ + i_, (pitch) - 4)), (to) + i_); \
    } while (0)

// From any column on; those outside 0 … width − 1 have the border's value.
#define load_bordered(to, row, x, width, count, border) \
    do { \
        global const Stored* const row_ = (row); \
        const int x_ = (x), width_ = (width); \
        if (x_ >= 0 && x_ + (count) <= width_) { \
            load_run(to, row_ + x_, count); \
        } else { \
            UNROLLED for (int i_ = 0; i_ < (count); ++i_) \
                (to)[i_] = x_ + i_ >= 0 && x_ + i_ < width_ ? load1(row_ + x_ + i_) : (border); \
        } \
    } while (0)

// Every step-th of a run, for so many lanes; the others repeat the last.
INLINE float4 every(const float* run, int step, int lanes) {
    return (float4)(run[0], run[AT_MOST(1, lanes - 1) * step], run[AT_MOST(2, lanes - 1) * step],
                    run[AT_MOST(3, lanes - 1) * step]);
}

INLINE void store_lanes(float4 values, global Stored* to, int lanes) {
    if (lanes == 4) store4(values, to);
    else store1(values.x, to);
    if (lanes == 2) store1(values.y, to + 1);
}

// Code 1 and 2 keep values within 0 … bound; 3 multiplies the negative ones by the slope, which only it reads.
INLINE float4 activated(float4 values, int code, float bound, global const Stored* slopes, int place) {
    if (code == 3) return select(values, values * load1(slopes + place), values < 0.0f);
    return code ? fmin(fmax(values, 0.0f), bound) : values;
}

// The sum, or the largest, of a value from each item of a work group along x, whose size is a power of two. Every item
// has to call it, and gets the result. `shared` has a float for each.
INLINE float over_group(float value, bool largest, local float* shared) {
    const int own = get_local_id(0);
    shared[own] = value;
    barrier(CLK_LOCAL_MEM_FENCE);
    for (int apart = get_local_size(0) / 2; apart > 0; apart /= 2) {
        if (own < apart)
            shared[own] = largest ? fmax(shared[own], shared[own + apart]) : shared[own] + shared[own + apart];
        barrier(CLK_LOCAL_MEM_FENCE);
    }
    const float result = shared[0];
    barrier(CLK_LOCAL_MEM_FENCE);
    return result;
}
#define LARGEST_GROUP 256

// Four elements of a row from column x on, with `neutral` in place of those beyond the width.
INLINE float4 load4_within(global const Stored* row, int x, int width, float neutral) {
    return select((float4)neutral, load4(row + x), x + LANES < width);
}
