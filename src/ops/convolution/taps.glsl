// What convolution and deconvolution have in common: the products of one tap of the window, for one block of output
// channels at COLUMNS places of a row, and the way from their sums to the output.
//
// The shader defines DENSE, GROUPED or both, and the constants `activation`, `bias_term` and, with GROUPED, `grouped`
// and `depthwise`. It has the words of both shapes, and `in_channels`; with GROUPED, `channels` and `groups` too.
// GROUPS_IN_CELLS: the inputs of a group are filled up to whole blocks, like those of a dense layer.
#include "ops/frame/vulkan/weighted.glsl"

Lanes sample_at(int x, int y, int slice);                 // the shader's, which knows what lies where the input ends

struct Row {
    int item, block;                                      // of the output
    int y, x[COLUMNS];                                    // the places in the input that a tap reads
    Sums sums[COLUMNS];
};

Row new_row(int slice) {
    Row row;
    row.item = slice / blocks, row.block = slice % blocks;
    const Sums start = sums_from(bias_term != 0 ? BY_CHANNEL(bias, row.block) : Lanes(0));
    [[unroll]] for (int i = 0; i < COLUMNS; ++i) row.sums[i] = start;
    return row;
}

#ifdef DENSE
void add_dense_tap(inout Row row, int tap) {
    for (int from = 0; from < in_blocks; ++from) {
        const Cell cell = cell_at(ivec3(from, row.block, tap), ivec2(in_blocks, blocks));
        const bvec4 used = used_lanes(from, in_channels);
        [[unroll]] for (int i = 0; i < COLUMNS; ++i)
            add(row.sums[i], times(cell, sample_at(row.x[i], row.y, row.item * in_blocks + from), used));
    }
}
#endif

#ifdef GROUPED
// The four outputs of a block may lie in as many groups, so each lane fetches its own input.
void add_grouped_tap(inout Row row, int tap) {
    const int inputs = depthwise ? 1 : in_channels / groups, first_slice = row.item * in_blocks;
    const ivec4 first = min(channels_of(row.block), channels - 1) / (channels / groups) * inputs;
#ifdef GROUPS_IN_CELLS
    const ivec2 size = ivec2(4 * blocks_of(inputs), blocks);
#else
    const ivec2 size = ivec2(inputs, blocks);
#endif
    for (int from = 0; from < inputs; ++from) {
        const Lanes weight = weights(ivec3(from, row.block, tap), size);
        [[unroll]] for (int i = 0; i < COLUMNS; ++i) {
            Lanes value;
            if (depthwise) value = sample_at(row.x[i], row.y, first_slice + row.block);
            else
                [[unroll]] for (int lane = 0; lane < 4; ++lane) {
                    const int channel = first[lane] + from;
                    value[lane] = sample_at(row.x[i], row.y, first_slice + channel / 4)[channel % 4];
                }
            add(row.sums[i], weight * value);
        }
    }
}
#endif

void add_tap(inout Row row, int tap) {
#if defined(DENSE) && defined(GROUPED)
    if (grouped) add_grouped_tap(row, tap);
    else add_dense_tap(row, tap);
#elif defined(DENSE)
    add_dense_tap(row, tap);
#else
    add_grouped_tap(row, tap);
#endif
}

// To the output's columns from at.x on, `step` apart.
void store_row(Row row, ivec3 at, int step) {
    [[unroll]] for (int i = 0; i < COLUMNS; ++i, at.x += step)
        if (is_within(at.xy, ivec2(w, h))) store(at, ivec2(w, h), finished(total(row.sums[i]), row.block));
}
