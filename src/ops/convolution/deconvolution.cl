// A work item computes ITEM_W × ITEM_H outputs of ITEM_C channels of one group, by gathering what reaches them.
//
// The source has a border of BORDER zeros. The output begins CROP rows and columns into the whole result, and has the
// bias where it goes on beyond. Outputs a stride apart see the same taps: they are the lanes of a sum, one sum for each
// phase of the stride. Windows and strides are square.
#ifdef PAD_LEFT
#define CROP PAD_LEFT
#else
#define CROP 0
#endif
#define STRIDE STRIDE_W
#define BORDER ((KERNEL_W - 1) / STRIDE)
#define COLUMNS (ITEM_W / STRIDE)                      // of the source, and lanes in use
#define SPAN (COLUMNS + BORDER + CROP)
#define TAPS_AT_ONCE (KERNEL_W < 4 ? TAPS : KERNEL_W)  // a short row alone would be loaded half by half

CONVOLUTION_KERNEL {
    const Place at = FIRST_OUTPUT;
    const int source_x = get_global_id(0) * COLUMNS, source_y = at.y / STRIDE;
    const int first_phase = ITEM_H % STRIDE ? at.y % STRIDE : 0;
    source += first_input(at.n, at.c, s);
    float4 sums[ITEM_C][ITEM_H][STRIDE] = {{{0}}};
    // Below the source its last row is read. That holds zeros, unless there is no border.
    const int inputs = source_y < s.source_h ? inputs_of_group(s) : 0;
    for (int i = 0; i < inputs; ++i, source += s.source_plane, weights += TAPS) {
        UNROLLED for (int r = 0; r < ITEM_H; ++r)
            UNROLLED for (int back = 0; back <= BORDER; ++back) {
                const int place = first_phase + r + CROP, ky = place % STRIDE + back * STRIDE;
                if (ky >= KERNEL_H) continue;
                const int y = min(source_y + place / STRIDE + BORDER - back, s.source_h - 1);
                float row[SPAN + 3];
                if (COLUMNS == 4) load_fours(row, source + y * s.source_pitch, source_x, s.source_pitch, SPAN);
                else load_bordered(row, source + y * s.source_pitch, source_x, s.source_w, SPAN, 0);

                UNROLLED for (int k = 0; k < ITEM_C; ++k) {
                    const int first_tap = KERNEL_W < 4 ? 0 : ky * KERNEL_W;
                    float taps[TAPS_AT_ONCE];
                    load_run(taps, weights + channel(at, k, s) * s.weights_plane + first_tap, TAPS_AT_ONCE);
                    UNROLLED for (int kx = 0; kx < KERNEL_W; ++kx) {
                        const int phase = (kx + STRIDE - CROP) % STRIDE, column = BORDER + (phase + CROP - kx) / STRIDE;
                        const float tap = taps[KERNEL_W < 4 ? ky * KERNEL_W + kx : kx];
                        sums[k][r][phase] = MAD(every(row + column, 1, COLUMNS), (float4)tap, sums[k][r][phase]);
                    }
                }
            }
    }

    const int whole_w = (s.source_w - 2 * BORDER - 1) * STRIDE + KERNEL_W - CROP;
    const Ending ending = ENDING;
    UNROLLED for (int k = 0; k < ITEM_C; ++k)
        UNROLLED for (int r = 0; r < ITEM_H; ++r) {
            float by_phase[STRIDE][4], row[ITEM_W];
            UNROLLED for (int phase = 0; phase < STRIDE; ++phase) put4(sums[k][r][phase], by_phase[phase]);
            UNROLLED for (int x = 0; x < ITEM_W; ++x) row[x] = by_phase[x % STRIDE][x / STRIDE];
            UNROLLED for (int x = 0; x < ITEM_W; x += 4) {
                const int4 reached = at.x + x + LANES < whole_w;
                finish(select((float4)0, every(row + x, 1, 4), reached), 4, at, x, r, k, ending, s);
            }
        }
}
