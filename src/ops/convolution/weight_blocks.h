// Where each weight of a convolution lies, packed or not: the one description that the packer and the kernels share.
//
// An output channel has `depth` weights: input channel by input channel, in each the window row by row. A block holds
// `width` channels side by side, one weight of each after the other; blocks of one channel are plain weights.
//
//     const WeightBlocks blocks = weight_blocks(DataType::f16, TarnLayout::packed_3x3, outputs, inputs);
//     const WeightBlocks::Place place = blocks.find(channel);
//     weights[place.offset + k * place.tap_step]                  // weight k of that channel
#pragma once
#include <algorithm>
#include <vector>

#include "ops/frame/shape.h"

namespace ops {
class WeightBlocks {
public:
    struct Place {
        ptrdiff_t offset;                     // of the channel's first weight, in elements
        int channels;                         // so many, from this one on, lie
        ptrdiff_t channel_step, tap_step;     // at these steps
    };

    WeightBlocks() = default;
    // Transformed weights are several matrices, one for each position of a tile.
    explicit WeightBlocks(int positions) : positions_(positions) {}
    static WeightBlocks plain(int channels, ptrdiff_t depth) { return WeightBlocks().add(channels, 1, depth); }

    // The next channels, in blocks of a power of two; the last block is filled up. At most three times.
    WeightBlocks& add(int channels, int width, ptrdiff_t depth);

    bool empty() const { return count_ == 0; }
    int positions() const { return positions_; }
    ptrdiff_t elements() const { return elements_; }          // fillers included

    Place find(int channel, int position = 0) const {
        const Run* run = runs_;
        while (channel >= run->end) ++run;
        const int i = channel - run->first, lane = i & (run->width - 1), left = run->end - channel;
        const ptrdiff_t offset = run->offset + position * run->size + (i - lane) * run->depth + lane;
        if (run->width == 1) return {offset, left, run->depth, 1};
        return {offset, std::min(run->width - lane, left), 1, run->width};
    }

private:
    struct Run {
        int first, end, width;
        ptrdiff_t depth, offset, size;        // size: of one position
    };
    Run runs_[3] = {};
    int count_ = 0, positions_ = 1;
    ptrdiff_t elements_ = 0;
};

constexpr bool is_packed(TarnLayout layout) {
    return layout >= TarnLayout::packed_1x1 && layout <= TarnLayout::winograd_3x3;
}

// Of a packed layout. One code is another order in each type. Transformed weights of bytes are elements of 16 bits.
WeightBlocks weight_blocks(DataType type, TarnLayout layout, int outputs, int inputs);

// Weights by output channel, depth and position, into their blocks. Fillers are zeros.
template <class T> std::vector<T> pack_weights(std::span<const T> weights, int channels, const WeightBlocks& blocks) {
    std::vector<T> packed(size_t(blocks.elements()));
    const int positions = blocks.positions();
    const ptrdiff_t depth = std::ssize(weights) / channels / positions;
    for (int channel = 0; channel < channels; ++channel)
        for (int position = 0; position < positions; ++position) {
            const WeightBlocks::Place place = blocks.find(channel, position);
            const T* const from = weights.data() + channel * depth * positions + position;
            for (ptrdiff_t k = 0; k < depth; ++k)
                packed[size_t(place.offset + k * place.tap_step)] = from[k * positions];
        }
    return packed;
}
}
