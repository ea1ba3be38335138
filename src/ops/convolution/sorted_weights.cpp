/*
 * Rearranges byte weights for the tiles: 16-bit differences from the zero point for depthwise
 * convolutions, words of four input channels for others. Both forms go through each_weight, which
 * hides how the weights are stored and visits them by output channel, input and tap. SortedWeights
 * keeps the result with a key that holds the weights' address, not their values, so weights
 * changed in place need a new object.
 */
#include "ops/convolution/sorted_weights.h"

#include "ops/convolution/staging.h"

namespace ops {
namespace {
// Calls visit(channel, input channel, tap, weight).
template <class Visit> void each_weight(const Convolution<uint8_t>& c, Visit&& visit) {
    const int inputs = c.planes_seen(), window = c.rows.taps * c.columns.taps;
    const WeightBlocks blocks = c.blocks.empty() ? WeightBlocks::plain(c.out_channels, inputs * window) : c.blocks;
    for (int channel = 0, channels = c.out_channels; channel < channels; ++channel) {
        const WeightBlocks::Place place = blocks.find(channel);
        const uint8_t* const weights = c.weights + place.offset;
        for (int i = 0; i < inputs; ++i)
            for (int tap = 0; tap < window; ++tap) visit(channel, i, tap, weights[(i * window + tap) * place.tap_step]);
    }
}
}

template <class Sample> ptrdiff_t sorted_count(const Convolution<uint8_t>& c) {
    return times(ptrdiff_t{c.out_channels} + 1, Staging<uint8_t, Sample>::tap_count(c));
}
template ptrdiff_t sorted_count<int16_t>(const Convolution<uint8_t>&);
template ptrdiff_t sorted_count<uint32_t>(const Convolution<uint8_t>&);

void sort_weights(const Convolution<uint8_t>& c, int16_t* sorted) {
    each_weight(c, [&](int channel, int, int, uint8_t w) {
        *sorted++ = int16_t(w - c.requantisation.weight_zero(channel));
    });
}

void sort_weights(const Convolution<uint8_t>& c, uint32_t* sorted) {
    constexpr size_t in_word = sizeof(uint32_t);
    const size_t depth = size_t(Staging<uint8_t, uint32_t>::tap_count(c));
    const int window = c.rows.taps * c.columns.taps;
    const auto gather = [=, bytes = reinterpret_cast<uint8_t*>(sorted)](int channel, int i, int tap, uint8_t w) {
        // With 6 inputs and 9 taps a channel takes 18 words; input 5, tap 2 goes to word 5 / 4 · 9
        // + 2 = 11, byte 1.
        const size_t word = size_t(channel) * depth + size_t(i) / in_word * size_t(window) + size_t(tap);
        bytes[word * in_word + size_t(i) % in_word] = w;
    };
    // Bytes that no input fills stay 0, so whatever is staged for them adds nothing.
    std::fill_n(sorted, sorted_count<uint32_t>(c), 0);
    each_weight(c, gather);
    // The extra row has a 1 for each real input, so its products add up to the plain sum of the
    // samples.
    for (int i = 0; i < c.planes_seen(); ++i)
        for (int tap = 0; tap < window; ++tap) gather(c.out_channels, i, tap, 1);
}

SortedWeights::SortedWeights(const Convolution<uint8_t>& c) : key(c) {
    const auto sort = [&]<class Sample>(Sample) {
        sorted.resize(sizeof(Sample) * size_t(sorted_count<Sample>(c)));
        sort_weights(c, reinterpret_cast<Sample*>(sorted.data()));
    };
    c.depthwise ? sort(int16_t{}) : sort(uint32_t{});
}
}
