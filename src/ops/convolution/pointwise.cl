// A window of 1 × 1: a work item computes four outputs of a row in four channels, which may differ in their groups.
#define SPAN (3 * STRIDE_W + 1)

// Adds so many input channels, from the i-th on.
#define ADD_INPUTS(count) \
    UNROLLED for (int k = 0; k < ITEM_C; ++k) { \
        float factors[4]; \
        load_run(factors, weights + channel(at, k, s) * s.weights_plane + i, count); \
        UNROLLED for (int j = 0; j < (count); ++j) { \
            float row[SPAN + 3]; \
            load_fours(row, source + planes[k] + (i + j) * SOURCE_D * s.source_plane, at.x * STRIDE_W, \
                       s.source_pitch, SPAN); \
            sums[k] = MAD(every(row, STRIDE_W, 4), (float4)factors[j], sums[k]); \
        } \
    }

CONVOLUTION_KERNEL {
    const Place at = FIRST_OUTPUT;
    source += at.z * STRIDE_D * s.source_plane + at.y * STRIDE_H * s.source_pitch;
    int planes[ITEM_C];
    UNROLLED for (int k = 0; k < ITEM_C; ++k) planes[k] = first_input(at.n, channel(at, k, s), s);
    float4 sums[ITEM_C] = {0};
    int i = 0;
    for (; i + 4 <= inputs_of_group(s); i += 4) ADD_INPUTS(4)
    for (; i < inputs_of_group(s); ++i) ADD_INPUTS(1)
    const Ending ending = ENDING;
    UNROLLED for (int k = 0; k < ITEM_C; ++k) finish(sums[k], 4, at, 0, 0, k, ending, s);
}
