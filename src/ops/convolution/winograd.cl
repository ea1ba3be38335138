// The four steps of Winograd's F(4 × 4, 3 × 3): 6 × 6 inputs give 4 × 4 outputs by 36 products for each channel.
//
// Each of the 36 elements has a plane. In the weights it has a row for each output channel, and a column for each input
// channel; in the tiles a row for each channel, and a column for each tile. Channels come in fours, filled up with
// zeros. A VOLUME has those of one slice after those of the other, so a window's slices are simply more input channels.
#define SIDE 6
#define ELEMENTS (SIDE * SIDE)
#define TILE 4

INLINE int in_fours(int count) { return (count + 3) / 4 * 4; }

#if STEP == 0
// A work item transforms the windows of four input channels, for one output channel.
typedef struct {
#ifdef VOLUME
    int rounded_inputs, source_depth, from_pitch, from_plane, to_pitch, to_plane, inputs, spare;
#else
    int inputs, from_pitch, from_plane, to_pitch, to_plane, spare[3];
#endif
} Sizes;

INLINE void transform(const float* g, int from_step, float* u, int to_step) {
    const float first = g[0], middle = g[from_step], last = g[2 * from_step];
    u[0] = first / 4;
    u[to_step] = -(first + middle + last) / 6;
    u[2 * to_step] = -(first - middle + last) / 6;
    u[3 * to_step] = first / 24 + middle / 12 + last / 6;
    u[4 * to_step] = first / 24 - middle / 12 + last / 6;
    u[5 * to_step] = last;
}

kernel void ENTRY(global const Stored* from, global Stored* to, Sizes s) {
    for (int column = ITEM_X; column < ITEM_X + ITEM_W; ++column) {
        const int input = column % in_fours(s.inputs), slice = column / in_fours(s.inputs);
        float window[3 * 3] = {0}, down[SIDE * 3], both[ELEMENTS];
        if (input < s.inputs)
            load_run(window, from + ITEM_Y * s.from_plane + input * s.from_pitch + slice * 3 * 3, 3 * 3);
        UNROLLED for (int x = 0; x < 3; ++x) transform(window + x, 3, down + x, 3);
        UNROLLED for (int y = 0; y < SIDE; ++y) transform(down + 3 * y, 1, both + SIDE * y, 1);
        for (int e = 0; e < ELEMENTS; ++e) store1(both[e], to + e * s.to_plane + ITEM_Y * s.to_pitch + column);
    }
}

#elif STEP == 1
// A work item transforms one tile of the source in four channels, which are the lanes. Beyond the source lie zeros.
INLINE void transform(float4* v, int step) {
    const float4 d0 = v[0], d1 = v[step], d2 = v[2 * step], d3 = v[3 * step], d4 = v[4 * step], d5 = v[5 * step];
    v[0] = 4 * d0 - 5 * d2 + d4;
    v[step] = (d4 - 4 * d2) + (d3 - 4 * d1);
    v[2 * step] = (d4 - 4 * d2) - (d3 - 4 * d1);
    v[3 * step] = (d4 - d2) + 2 * (d3 - d1);
    v[4 * step] = (d4 - d2) - 2 * (d3 - d1);
    v[5 * step] = 4 * d1 - 5 * d3 + d5;
}

#ifdef VOLUME
typedef struct {
    int depth, rounded_channels, from_pitch, from_plane, to_pitch, to_plane, w, h;
} Sizes;

kernel void ENTRY(global const Stored* from, global float* to, Sizes s, int channels) {
    const int depth = s.depth;
#else
typedef struct {
    int channels, from_pitch, from_plane, to_pitch, to_plane, w, h, spare;
} Sizes;

kernel void ENTRY(global const Stored* from, global float* to, Sizes s) {
    const int depth = 1, channels = s.channels;
#endif
    Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, depth, in_fours(channels) / 4);
    at.c *= 4;
    float4 tile[ELEMENTS];
    UNROLLED for (int y = 0; y < SIDE; ++y) {
        float rows[4][SIDE] = {{0}};
        UNROLLED for (int k = 0; k < 4; ++k) {
            const Place row = {0, at.y + y, at.z, at.c + k, at.n};
            if (row.y < s.h && row.c < channels)
                load_bordered(rows[k], from + offset_of(row, depth, channels, s.from_pitch, s.from_plane), at.x, s.w,
                              SIDE, 0);
        }
        UNROLLED for (int x = 0; x < SIDE; ++x)
            tile[SIDE * y + x] = (float4)(rows[0][x], rows[1][x], rows[2][x], rows[3][x]);
        transform(tile + SIDE * y, 1);
    }
    UNROLLED for (int x = 0; x < SIDE; ++x) transform(tile + x, SIDE);
    to += at.n * ELEMENTS * s.to_plane + (at.z * in_fours(channels) + at.c) * s.to_pitch;
    to += get_global_id(1) * get_global_size(0) + get_global_id(0);
    UNROLLED for (int e = 0; e < ELEMENTS; ++e, to += s.to_plane)
        to[0] = tile[e].x, to[s.to_pitch] = tile[e].y, to[2 * s.to_pitch] = tile[e].z, to[3 * s.to_pitch] = tile[e].w;
}

#elif STEP == 2
// A work item sums the products of one element for four tiles, which are the lanes, and four output channels.
#ifdef VOLUME
typedef struct {
    int from_pitch, from_plane, depth, outputs, to_pitch, to_plane, weights_pitch, weights_plane;
} Sizes;

kernel void ENTRY(global const float* from, global float* to, global const Stored* weights, Sizes s, int fours) {
    const int output = 4 * ITEM_Y % in_fours(s.outputs), terms = s.weights_pitch;
    from += 4 * ITEM_Y / in_fours(s.outputs) * 4 * fours * s.from_pitch;
#else
typedef struct {
    int from_pitch, from_plane, to_pitch, to_plane, weights_pitch, weights_plane, fours, spare;
} Sizes;

kernel void ENTRY(global const float* from, global float* to, global const Stored* weights, Sizes s) {
    const int output = 4 * ITEM_Y, terms = 4 * s.fours;
#endif
    from += ITEM_PLANE * s.from_plane + ITEM_X;
    weights += ITEM_PLANE % ELEMENTS * s.weights_plane + output * s.weights_pitch;
    float4 sums[4] = {0};
    for (int i = 0; i < terms; i += 4)
        UNROLLED for (int k = 0; k < 4; ++k) {
            float factors[4];
            put4(load4(weights + k * s.weights_pitch + i), factors);
            UNROLLED for (int j = 0; j < 4; ++j)
                sums[k] = MAD(vload4(0, from + (i + j) * s.from_pitch), (float4)factors[j], sums[k]);
        }
    to += ITEM_PLANE * s.to_plane + 4 * ITEM_Y * s.to_pitch + ITEM_X;
    UNROLLED for (int k = 0; k < 4; ++k) vstore4(sums[k], 0, to + k * s.to_pitch);
}

#else
// A work item turns one tile of sums into 4 × 4 outputs, for each of four channels.
INLINE void transform(const float* m, int from_step, float* y, int to_step) {
    const float near_sum = m[from_step] + m[2 * from_step], near_gap = m[from_step] - m[2 * from_step];
    const float far_sum = m[3 * from_step] + m[4 * from_step], far_gap = m[3 * from_step] - m[4 * from_step];
    y[0] = m[0] + near_sum + far_sum;
    y[to_step] = near_gap + 2 * far_gap;
    y[2 * to_step] = near_sum + 4 * far_sum;
    y[3 * to_step] = near_gap + 8 * far_gap + m[5 * from_step];
}

#ifdef VOLUME
typedef struct {
    int from_pitch, from_plane, depth, channels, out_pitch, out_plane, bias_plane, slopes_plane;
} Sizes;

kernel void ENTRY(global const float* from, global Stored* out, global const Stored* bias, global const Stored* slopes,
                  int activation, float bound, Sizes s) {
    const int depth = s.depth;
#else
typedef struct {
    int from_pitch, from_plane, channels, out_pitch, out_plane, bias_plane, slopes_plane, activation;
} Sizes;

kernel void ENTRY(global const float* from, global Stored* out, global const Stored* bias, global const Stored* slopes,
                  float bound, Sizes s) {
    const int depth = 1, activation = s.activation;
#endif
    Place at = place_of(ITEM_X, ITEM_Y, ITEM_PLANE, depth, in_fours(s.channels) / 4);
    at.c *= 4;
    from += at.n * ELEMENTS * s.from_plane + at.z * in_fours(s.channels) * s.from_pitch;
    from += get_global_id(1) * get_global_size(0) + get_global_id(0);
    for (const int end = min(at.c + 4, s.channels); at.c < end; ++at.c) {
        float tile[ELEMENTS], down[TILE * SIDE];
        UNROLLED for (int e = 0; e < ELEMENTS; ++e) tile[e] = from[e * s.from_plane + at.c * s.from_pitch];
        UNROLLED for (int x = 0; x < SIDE; ++x) transform(tile + x, SIDE, down + x, SIDE);
        UNROLLED for (int y = 0; y < TILE; ++y) {
            float row[TILE];
            transform(down + SIDE * y, 1, row, 1);
            const float4 sums = every(row, 1, TILE) + load1(bias + at.c * s.bias_plane);
            store4(activated(sums, activation, bound, slopes, at.c * s.slopes_plane),
                   out + offset_of(at, depth, s.channels, s.out_pitch, s.out_plane) + y * s.out_pitch);
        }
    }
}
#endif
