/*
 * Works out how the output channels of a packed layout are split into blocks. weight_blocks()
 * picks the widths and hands the channels over in ascending order, and add() puts each run behind
 * the one before, in channels as in elements, which find() relies on.
 */
#include "ops/convolution/weight_blocks.h"

#include "common/check.h"
#include "ops/convolution/winograd.h"
#include "ops/frame/view.h"

namespace ops {
WeightBlocks& WeightBlocks::add(int channels, int width, ptrdiff_t depth) {
    // An empty run takes none of the three slots, so remainders of 0 can be passed on as they are.
    if (channels < 1) return *this;
    INVARIANT(count_ < std::ssize(runs_));
    const int first = count_ ? runs_[count_ - 1].end : 0;
    const ptrdiff_t size = times(aligned(channels, uint32_t(width)), depth);
    runs_[count_++] = {first, first + channels, width, depth, elements_, size};
    elements_ += times(size, positions_);
    return *this;
}

WeightBlocks weight_blocks(DataType type, TarnLayout layout, int outputs, int inputs) {
    constexpr int narrow = 4, taps = 9;
    const bool halves = type == DataType::f16;
    const int wide = halves ? 8 : narrow, rest = outputs % wide, full = outputs - rest;

    if (layout == TarnLayout::packed_1x1)
        return WeightBlocks().add(full, wide, aligned(inputs, 2)).add(rest, 1, inputs);
    if (layout == TarnLayout::winograd_3x3) {
        WeightBlocks blocks(winograd_positions);
        if (!halves) return blocks.add(outputs, narrow, aligned(inputs, narrow));
        const int in_narrow = rest <= narrow ? rest : 0;
        return blocks.add(outputs - in_narrow, wide, inputs).add(in_narrow, narrow, inputs);
    }
    const bool fills_up = outputs % narrow == 3 || (halves && layout == TarnLayout::packed_3x3_stride_2);
    // For 14 outputs of halves in blocks of 8, rest is 6 and alone 2: blocks of 8, 4, 1 and 1. For
    // 15 none is alone, and the second block of 4 has one filler.
    const int alone = fills_up ? 0 : outputs % narrow;
    const ptrdiff_t depth = times(inputs, taps);
    return WeightBlocks().add(full, wide, depth).add(rest - alone, narrow, depth).add(alone, 1, depth);
}
}
