// The arithmetic of bytes that lie four channels to a word: a lane multiplies all four with their weights at once.
//
// It is compiled twice on Arm, with the dot product and without, so it is private to the file that includes it.
#pragma once
#include "ops/convolution/tile.h"

namespace ops {
namespace {
struct WordProducts {
    using Data = uint8_t;
    using Sample = uint32_t;
    using Sum = Vector<uint32_t>;
    static constexpr int lanes = ops::lanes<uint32_t>;
    static constexpr bool unrolls_chains = false;

#ifdef __ARM_FEATURE_DOTPROD
    using Operand = uint8x16_t;
    static constexpr int vectors = 5;

    static Operand operand(Sum words) { return Operand(words); }
    template <Precision> static Sum add(Sum sum, Operand weight, Operand samples) {
        return vdotq_u32(sum, samples, weight);
    }
#else
    struct Operand {
        Vector<uint16_t> even, odd;           // of the bytes
    };
    static constexpr int vectors = register_count == 32 ? 3 : 2;

    static Operand operand(Sum words) { return {Vector<uint16_t>(words) & 0xff, Vector<uint16_t>(words) >> 8}; }
    static Sum add_pairs(Sum sum, Vector<uint16_t> a, Vector<uint16_t> b) {
#ifdef __AVX__
        return sum + Sum(_mm256_madd_epi16(__m256i(a), __m256i(b)));
#else
        return vpadalq_u16(sum, a * b);
#endif
    }
    template <Precision> static Sum add(Sum sum, const Operand& weight, const Operand& samples) {
        return add_pairs(add_pairs(sum, weight.even, samples.even), weight.odd, samples.odd);
    }
#endif
    static Operand load(const uint32_t* from) { return operand(ops::load(from)); }
    static Operand splat(uint32_t weight) { return operand(Sum{} + weight); }
};

// Weights are multiplied as they are stored: their zero point, times the total of the samples, comes off the bias.
struct Words : Requantised<WordProducts> {
    using Requantised::Requantised;
    using Totals = BareSums<WordProducts>;

    [[gnu::always_inline]] Sum start(int channel, int v) const {
        return Requantised::start(channel, v) - ops::load(totals + v * lanes) * uint32_t(numbers.weight_zero(channel));
    }

    uint32_t totals[vectors * lanes];
};
}
}
