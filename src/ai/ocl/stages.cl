// The four stages around the denoise net. A work item takes one cell: four samples, one for each of the net's planes.
//
// Halves are only loaded and stored, which needs no extension. Images have 16 bits for each sample, with or without
// a sign; one that has a sign keeps it through both curves.

#define GAMMA 2.2f
#define GAIN_BITS 10           // gains are Q10
#define NEXT_TO_NOTHING 1e-10f // relaxed arithmetic promises nothing for a power of 0

// Where a cell's first sample lies along one axis. Quad sensors have samples of one colour side by side: their cells
// interlock.
size_t place(int cell, int quad) { return quad ? 4 * (cell / 2) + cell % 2 : 2 * cell; }

// From the first sample of a cell to each of its four.
typedef struct {
    size_t first;
    int4 to;
} Sites;

Sites sites_of(int row, int column, int width, int quad) {
    const int apart = quad ? 2 : 1;
    const Sites sites = {place(row, quad) * width + place(column, quad), apart * (int4)(0, 1, width, width + 1)};
    return sites;
}

Sites in_planes(int row, int column, int row_pitch, int slice_pitch) {
    const Sites sites = {row * row_pitch + column, slice_pitch * (int4)(0, 1, 2, 3)};
    return sites;
}

int4 load_samples(global const ushort* image, Sites at, bool has_sign) {
    image += at.first;
    const ushort4 words = (ushort4)(image[at.to.x], image[at.to.y], image[at.to.z], image[at.to.w]);
    return has_sign ? convert_int4(as_short4(words)) : convert_int4(words);
}

void store_samples(int4 samples, int white, global ushort* image, Sites at, bool has_sign) {
    samples = clamp(samples, (int4)(has_sign ? -white : 0), (int4)white);
    const ushort4 words = has_sign ? as_ushort4(convert_short4_sat(samples)) : convert_ushort4(samples);
    image += at.first;
    image[at.to.x] = words.x;
    image[at.to.y] = words.y;
    image[at.to.z] = words.z;
    image[at.to.w] = words.w;
}

float4 load_halves(global const half* from, Sites at) {
    return (float4)(vload_half(at.first + at.to.x, from), vload_half(at.first + at.to.y, from),
                    vload_half(at.first + at.to.z, from), vload_half(at.first + at.to.w, from));
}

void store_halves(float4 values, global half* to, Sites at) {
    vstore_half_rte(values.x, at.first + at.to.x, to);
    vstore_half_rte(values.y, at.first + at.to.y, to);
    vstore_half_rte(values.z, at.first + at.to.z, to);
    vstore_half_rte(values.w, at.first + at.to.w, to);
}

float4 within_white(float4 v, bool has_sign) { return clamp(v, (float4)(has_sign ? -1.0f : 0.0f), (float4)1.0f); }

float4 curve(float4 v, float exponent) {
    return sign(v) * exp2(exponent * log2(fmax(fabs(v), (float4)NEXT_TO_NOTHING)));
}

// Proc0: the gains, in place. Over the whole image.
void apply_gains(global ushort* image, int width, int4 gain, int white, int quad, bool has_sign) {
    const Sites at = sites_of(get_global_id(1), get_global_id(0), width, quad);
    const int4 gained = mad_sat(load_samples(image, at, has_sign), gain, (int4)0) >> GAIN_BITS;
    store_samples(gained, white, image, at, has_sign);
}

// Proc1: a tile into the net's planes, from black to white as 0 to 1.
void to_planes(global const ushort* image, int width, global half* planes, int row_pitch, int slice_pitch,
               int tile_row, int tile_column, float black, float white, int use_pow, int quad, bool has_sign) {
    const int x = get_global_id(0), y = get_global_id(1);
    const int4 samples = load_samples(image, sites_of(tile_row + y, tile_column + x, width, quad), has_sign);
    const float4 v = within_white((convert_float4(samples) - black) / (white - black), has_sign);
    store_halves(use_pow ? curve(v, 1 / GAMMA) : v, planes, in_planes(y, x, row_pitch, slice_pitch));
}

// Proc2: the part of the net's planes that the tile owns into the image. As fractions of white: 65535 is no half.
void from_planes(global const half* planes, int row_pitch, int slice_pitch, global const float* noise, int noise_width,
                 global half* image, int width, int tile_row, int tile_column, float black, float white, int top,
                 int bottom, int left, int right, int use_pow, int add_noise, int quad, bool has_sign) {
    const int x = left + get_global_id(0), y = top + get_global_id(1);
    if (x >= right || y >= bottom) return;
    float4 v = load_halves(planes, in_planes(y, x, row_pitch, slice_pitch));
    if (add_noise) v += noise[y * noise_width + x];
    v = within_white(v, has_sign);
    if (use_pow) v = curve(v, GAMMA);
    store_halves((v * (white - black) + black) / white, image, sites_of(tile_row + y, tile_column + x, width, quad));
}

// Proc3: fractions of white into samples without the gains. Over the whole image; both may be the same memory.
void to_samples(global const half* fractions, int fractions_width, global ushort* image, int width, int white,
                float4 gain, int quad, bool has_sign) {
    const int x = get_global_id(0), y = get_global_id(1);
    const float4 v = load_halves(fractions, sites_of(y, x, fractions_width, quad));
    store_samples(convert_int4_sat(rint(v * (float)white / gain)), white, image, sites_of(y, x, width, quad), has_sign);
}

// The four kernels of a family. FLAG is the end of their arguments.
#define STAGES(name0, name1, name2, name3, sample, has_sign, FLAG, quad) \
    kernel void name0(global sample* src_ptr, int src_width, int4 gain, int BrightLevel FLAG()) { \
        apply_gains((global ushort*)src_ptr, src_width, gain, BrightLevel, quad, has_sign); \
    } \
    kernel void name1(global const sample* src_ptr, int src_width, global half* dst_ptr, int dst_row_pitch, \
                      int dst_slice_pitch, int itableh, int itablew, float fBlack, float fNf, int use_pow FLAG()) { \
        to_planes((global const ushort*)src_ptr, src_width, dst_ptr, dst_row_pitch, dst_slice_pitch, itableh, \
                  itablew, fBlack, fNf, use_pow, quad, has_sign); \
    } \
    kernel void name2(global const half* src_ptr, int src_row_pitch, int src_slice_pitch, global const float* noise, \
                      int noise_width, global half* dst_ptr, int dst_row_pitch, int itableh, int itablew, \
                      float fBlack, float fNf, int istart, int iend, int jstart, int jend, int use_pow, \
                      int addnoise FLAG()) { \
        from_planes(src_ptr, src_row_pitch, src_slice_pitch, noise, noise_width, dst_ptr, dst_row_pitch, itableh, \
                    itablew, fBlack, fNf, istart, iend, jstart, jend, use_pow, addnoise, quad, has_sign); \
    } \
    kernel void name3(global const half* src_ptr, int src_width, global sample* dst_ptr, int dst_width, \
                      int BrightLevel, float4 gain FLAG()) { \
        to_samples(src_ptr, src_width, (global ushort*)dst_ptr, dst_width, BrightLevel, gain, quad, has_sign); \
    }
#define NO_FLAG()
#define QUAD_FLAG() , int is_quad_bayer

STAGES(Proc0Kernel_w2h2d1c1n1, Proc1Kernel_w1h1d1c1n1, Proc2Kernel_w1h1d1c1n1, Proc3Kernel_w2h2d1c1n1,
       ushort, false, NO_FLAG, 0)
STAGES(Proc0Kernel_neg_w2h2d1c1n1, Proc1Kernel_neg_w1h1d1c1n1, Proc2Kernel_neg_w1h1d1c1n1, Proc3Kernel_neg_w2h2d1c1n1,
       short, true, NO_FLAG, 0)
STAGES(Proc0QuadKernel_w2h2d1c1n1, Proc1QuadKernel_w2h2d1c1n1, Proc2QuadKernel_w1h1d1c1n1, Proc3QuadKernel_w2h2d1c1n1,
       ushort, false, QUAD_FLAG, is_quad_bayer)
STAGES(Proc0QuadKernel_neg_w2h2d1c1n1, Proc1QuadKernel_neg_w2h2d1c1n1, Proc2QuadKernel_neg_w1h1d1c1n1,
       Proc3QuadKernel_neg_w2h2d1c1n1, short, true, QUAD_FLAG, is_quad_bayer)
