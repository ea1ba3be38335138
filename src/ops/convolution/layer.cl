// What the kernels of convolution and deconvolution have in common: their arguments, and the end of a sum.
//
// Weights lie as output channel, input channel of the group, row, column, without gaps. GROUPED is 0 or 1.
typedef struct {
    int source_w, source_h, source_c, source_pitch, source_plane;
    int out_w, out_h, out_c, out_pitch, out_plane;
    int weights_pitch, weights_plane, bias_plane, slopes_plane;
    int groups, activation;
} Sizes;

typedef struct {
    global Stored* out;
    global const Stored *bias, *slopes;
    float bound;
} Ending;

#define CONVOLUTION_KERNEL \
    kernel void ENTRY(global const Stored* source, global Stored* out, global const Stored* weights, \
                      global const Stored* bias, global const Stored* slopes, float bound, Sizes s)
#define ENDING {out, bias, slopes, bound}
#define TAPS (KERNEL_H * KERNEL_W)

// The first output of a work item.
#define FIRST_OUTPUT first_output(ITEM_X, ITEM_Y, ITEM_C, s)
INLINE Place first_output(int x, int y, int channels, Sizes s) {
    Place at = place_of(x, y, ITEM_PLANE, 1, (s.out_c + channels - 1) / channels);
    at.c *= channels;
    return at;
}

// An item's k-th channel. Those beyond the last repeat it, and aren't stored.
INLINE int channel(Place at, int k, Sizes s) { return min(at.c + k, s.out_c - 1); }

INLINE int inputs_of_group(Sizes s) { return GROUPED ? s.source_c / s.groups : s.source_c; }

// Where the source's planes for an output channel begin.
INLINE int first_input(int n, int c, Sizes s) {
    return (n * s.source_c + (GROUPED ? c / (s.out_c / s.groups) * inputs_of_group(s) : 0)) * s.source_plane;
}

// Adds the bias, activates, and stores so many lanes: so many columns, rows and channels away from the first output.
INLINE void finish(float4 sums, int lanes, Place at, int column, int row, int k, Ending e, Sizes s) {
    at.x += column, at.y += row, at.c += k;
    if (at.x >= s.out_w || at.y >= s.out_h || at.c >= s.out_c) return;
    sums += load1(e.bias + at.c * s.bias_plane);
    sums = activated(sums, s.activation, e.bound, e.slopes, at.c * s.slopes_plane);
    store_lanes(sums, e.out + offset_of(at, 1, s.out_c, s.out_pitch, s.out_plane), lanes);
}
