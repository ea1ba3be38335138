// A work item computes ITEM_W × ITEM_H outputs of ITEM_C channels of one group, from a source that has its border.

#if ITEM_W > 1
// The lanes of a sum are outputs side by side.
#define SPAN_W ((ITEM_W - 1) * STRIDE_W + (KERNEL_W - 1) * DILATION_W + 1)
#define SPAN_H ((ITEM_H - 1) * STRIDE_H + (KERNEL_H - 1) * DILATION_H + 1)

CONVOLUTION_KERNEL {
    const Place at = FIRST_OUTPUT;
    source += first_input(at.n, at.c, s) + at.z * STRIDE_D * s.source_plane;
    float4 sums[ITEM_C][ITEM_H] = {{0}};
    for (int i = 0; i < inputs_of_group(s) * KERNEL_D; source += to_next_plane(i++, s), weights += TAPS) {
        float taps[ITEM_C][TAPS];
        UNROLLED for (int k = 0; k < ITEM_C; ++k)
            load_run(taps[k], weights + channel(at, k, s) * s.weights_plane, TAPS);

        // Each row is loaded once, for all outputs whose windows hold it. Only items of one row are dilated.
        UNROLLED for (int y = 0; y < SPAN_H; y += DILATION_H) {
            float row[SPAN_W + 3];
            load_fours(row, source + min(at.y * STRIDE_H + y, s.source_h - 1) * s.source_pitch, at.x * STRIDE_W,
                       s.source_pitch, SPAN_W);
            UNROLLED for (int kx = 0; kx < KERNEL_W; ++kx) {
                const float4 samples = every(row + kx * DILATION_W, STRIDE_W, ITEM_W);
                UNROLLED for (int r = 0; r < ITEM_H; ++r) {
                    const int ky = y / DILATION_H - r * STRIDE_H;
                    if (ky < 0 || ky >= KERNEL_H) continue;
                    UNROLLED for (int k = 0; k < ITEM_C; ++k)
                        sums[k][r] = MAD(samples, (float4)taps[k][ky * KERNEL_W + kx], sums[k][r]);
                }
            }
        }
    }
    const Ending ending = ENDING;
    UNROLLED for (int k = 0; k < ITEM_C; ++k)
        UNROLLED for (int r = 0; r < ITEM_H; ++r) finish(sums[k][r], ITEM_W, at, 0, r, k, ending, s);
}

#else
// The lanes of a sum are taps side by side. A row of the window is taken in fours from its start, and its rest in a
// four that ends with it. A window of three has no such four within a row: the spare lane lies in the window's next
// row, or for the last row in the one before. So nothing outside is read; spare lanes are summed too, and dropped in
// the end.
#define REST (KERNEL_W % 4)

CONVOLUTION_KERNEL {
    const Place at = FIRST_OUTPUT;
    source += first_input(at.n, at.c, s) + at.z * STRIDE_D * s.source_plane + at.x * STRIDE_W;
    float4 fours[ITEM_C][ITEM_H] = {{0}}, rests[ITEM_C][ITEM_H] = {{0}};
    for (int i = 0; i < inputs_of_group(s) * KERNEL_D; source += to_next_plane(i++, s), weights += TAPS) {
#if KERNEL_W < 4
        _Pragma("nounroll")                    // the taps of all rows at once would fill the registers
#endif
        for (int ky = 0; ky < KERNEL_H; ++ky) {
            const int whole = KERNEL_W < 4 && ky < KERNEL_H - 1 ? 4 : KERNEL_W - REST;
            UNROLLED for (int r = 0; r < ITEM_H; ++r) {
                global const Stored* const row = source + (min(at.y + r, s.out_h - 1) * STRIDE_H + ky) * s.source_pitch;
                UNROLLED for (int k = 0; k < ITEM_C; ++k) {
                    global const Stored* const taps = weights + channel(at, k, s) * s.weights_plane + ky * KERNEL_W;
                    UNROLLED for (int x = 0; x < whole; x += 4)
                        fours[k][r] = MAD(load4(row + x), load4(taps + x), fours[k][r]);
                    if (whole < KERNEL_W)
                        rests[k][r] = MAD(load4(row + KERNEL_W - 4), load4(taps + KERNEL_W - 4), rests[k][r]);
                }
            }
        }
    }
    const Ending ending = ENDING;
    UNROLLED for (int k = 0; k < ITEM_C; ++k)
        UNROLLED for (int r = 0; r < ITEM_H; ++r) {
            const float4 parts = select((float4)0, fours[k][r], LANES < KERNEL_W) +
                                 select((float4)0, rests[k][r], LANES >= 4 - REST);
            finish((float4)(parts.x + parts.y + parts.z + parts.w), 1, at, 0, r, k, ending, s);
        }
}
#endif
