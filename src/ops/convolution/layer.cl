// What the kernels of convolution and deconvolution have in common: their arguments, and the end of a sum.
//
// Weights lie as output channel, input channel of the group, row, column, without gaps. GROUPED is 0 or 1.
// The window of a volume has KERNEL_D slices, whose weights follow one another like those of further input channels.
typedef struct {
    int source_w, source_h, source_c, source_pitch, source_plane;
    int out_w, out_h, out_c, out_pitch, out_plane;
    int weights_pitch, weights_plane, bias_plane, slopes_plane;
    int groups, activation;
#ifdef KERNEL_D
    int source_d, out_d;
#endif
} Sizes;

typedef struct {
    global Stored* out;
    global const Stored *bias, *slopes;
    float bound;
} Ending;

#define TENSORS \
    global const Stored* source, global Stored* out, global const Stored* weights, global const Stored* bias, \
    global const Stored* slopes, float bound

#ifdef KERNEL_D
#define SOURCE_D s.source_d
#define OUT_D s.out_d

typedef struct {
    int w, h, d, c, pitch, plane;
} Volume;
typedef struct {
    Volume source, out;
    int spare[4];
} Volumes;
typedef struct {
    int weights_pitch, weights_plane, bias_pitch, bias_plane, slopes_pitch, slopes_plane, groups, activation;
} Constants;

INLINE Sizes sizes_of(Volume source, Volume out, Constants c) {
    const Sizes s = {source.w, source.h, source.c, source.pitch, source.plane,
                     out.w, out.h, out.c, out.pitch, out.plane,
                     c.weights_pitch, c.weights_plane, c.bias_plane, c.slopes_plane, c.groups, c.activation,
                     source.d, out.d};
    return s;
}

#define CONVOLUTION_KERNEL \
    INLINE void convolve(TENSORS, Sizes s); \
    kernel void ENTRY(TENSORS, Volumes v, Constants c) { \
        convolve(source, out, weights, bias, slopes, bound, sizes_of(v.source, v.out, c)); \
    } \
    INLINE void convolve(TENSORS, Sizes s)

#else
#define SOURCE_D 1
#define OUT_D 1
#define KERNEL_D 1
#define STRIDE_D 1
#define DILATION_D 1
#define CONVOLUTION_KERNEL kernel void ENTRY(TENSORS, Sizes s)
#endif

#define ENDING {out, bias, slopes, bound}
#define TAPS (KERNEL_H * KERNEL_W)

// The first output of a work item.
#define FIRST_OUTPUT first_output(ITEM_X, ITEM_Y, ITEM_C, s)
INLINE Place first_output(int x, int y, int channels, Sizes s) {
    Place at = place_of(x, y, ITEM_PLANE, OUT_D, (s.out_c + channels - 1) / channels);
    at.c *= channels;
    return at;
}

// An item's k-th channel. Those beyond the last repeat it, and aren't stored.
INLINE int channel(Place at, int k, Sizes s) { return min(at.c + k, s.out_c - 1); }

INLINE int inputs_of_group(Sizes s) { return GROUPED ? s.source_c / s.groups : s.source_c; }

// Where the source's planes for an output channel begin.
INLINE int first_input(int n, int c, Sizes s) {
    const int first = GROUPED ? c / (s.out_c / s.groups) * inputs_of_group(s) : 0;
    return (n * s.source_c + first) * SOURCE_D * s.source_plane;
}

// From the i-th plane that a window covers to the next.
INLINE int to_next_plane(int i, Sizes s) {
    return ((i + 1) % KERNEL_D ? DILATION_D : SOURCE_D - (KERNEL_D - 1) * DILATION_D) * s.source_plane;
}

// Adds the bias, activates, and stores so many lanes: so many columns, rows and channels away from the first output.
INLINE void finish(float4 sums, int lanes, Place at, int column, int row, int k, Ending e, Sizes s) {
    at.x += column, at.y += row, at.c += k;
    if (at.x >= s.out_w || at.y >= s.out_h || at.c >= s.out_c) return;
    sums += load1(e.bias + at.c * s.bias_plane);
    sums = activated(sums, s.activation, e.bound, e.slopes, at.c * s.slopes_plane);
    store_lanes(sums, e.out + offset_of(at, OUT_D, s.out_c, s.out_pitch, s.out_plane), lanes);
}
