// Each channel has one input channel of its own.

#ifdef KERNEL_W
// A work item computes ITEM_W × ITEM_H outputs. The source has no border: beyond it lie zeros.
#define SPAN_W ((ITEM_W - 1) * STRIDE_W + KERNEL_W)
#define SPAN_H ((ITEM_H - 1) * STRIDE_H + KERNEL_H)

CONVOLUTION_KERNEL {
    const Place at = FIRST_OUTPUT;
    source += ITEM_PLANE * s.source_plane;
    float taps[TAPS];
    load_run(taps, weights + at.c * s.weights_plane, TAPS);
    float4 sums[ITEM_H] = {0};
    UNROLLED for (int i = 0; i < SPAN_H; ++i) {
        const int y = at.y * STRIDE_H - PAD_TOP + i;
        if (y < 0 || y >= s.source_h) continue;
        float row[SPAN_W];
        load_bordered(row, source + y * s.source_pitch, at.x * STRIDE_W - PAD_LEFT, s.source_w, SPAN_W, 0);
        UNROLLED for (int r = 0; r < ITEM_H; ++r) {
            const int ky = i - r * STRIDE_H;
            if (ky < 0 || ky >= KERNEL_H) continue;
            UNROLLED for (int kx = 0; kx < KERNEL_W; ++kx)
                sums[r] = MAD(every(row + kx, STRIDE_W, ITEM_W), (float4)taps[ky * KERNEL_W + kx], sums[r]);
        }
    }
    const Ending ending = ENDING;
    UNROLLED for (int r = 0; r < ITEM_H; ++r) finish(sums[r], ITEM_W, at, 0, r, 0, ending, s);
}

#else
// The window is the whole source, and the weights lie like a tensor: a work item computes a channel's one output.
CONVOLUTION_KERNEL {
    const Place at = FIRST_OUTPUT;
    source += ITEM_PLANE * s.source_plane;
    weights += at.c * s.weights_plane;
    float4 parts = 0;
    for (int y = 0; y < s.source_h; ++y, source += s.source_pitch, weights += s.weights_pitch)
        for (int x = 0; x < s.source_w; x += 4)
            parts = MAD(load4_within(source, x, s.source_w, 0), load4_within(weights, x, s.source_w, 0), parts);
    const Ending ending = ENDING;
    finish((float4)(parts.x + parts.y + parts.z + parts.w), 1, at, 0, 0, 0, ending, s);
}
#endif
