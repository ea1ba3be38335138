// The weights of a convolution of bytes, in the order in which tiles read them.
//
// Bytes can't be multiplied as they are stored. A run sorts them for itself, unless that was done once for all runs:
//
//     const SortedWeights sorted(c);
//     c.sorted = &sorted;                   // ignored by a convolution of another shape
#pragma once
#include <vector>

#include "ops/convolution/convolve.h"

namespace ops {
// Elements of 16 bits are for depthwise convolutions, those of 32 for all others.
template <class Sample> ptrdiff_t sorted_count(const Convolution<uint8_t>& c);
void sort_weights(const Convolution<uint8_t>& c, int16_t* sorted);
void sort_weights(const Convolution<uint8_t>& c, uint32_t* sorted);

class SortedWeights {
public:
    explicit SortedWeights(const Convolution<uint8_t>& c);
    // Null: they were sorted for another convolution.
    template <class Sample> const Sample* find(const Convolution<uint8_t>& c) const {
        return Key(c) == key ? reinterpret_cast<const Sample*>(sorted.data()) : nullptr;
    }

private:
    struct Key {
        explicit Key(const Convolution<uint8_t>& c)
            : weights(c.weights), channels(c.out_channels), planes(c.planes_seen()), rows(c.rows.taps),
              columns(c.columns.taps), depthwise(c.depthwise), per_channel(c.requantisation.per_channel) {}
        bool operator==(const Key&) const = default;

        const uint8_t* weights;
        int channels, planes, rows, columns;
        bool depthwise, per_channel;
    };
    const Key key;
    std::vector<std::byte> sorted;
};
}
