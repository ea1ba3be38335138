// The tiles of bytes, for any processor.
#include "ops/convolution/winograd_driver.h"
#include "ops/convolution/words.h"

namespace ops {
namespace {
// Samples and weights of 16 bits, sums of 32.
struct ShortProducts {
    using Data = uint8_t;
    using Sample = int16_t;
    static constexpr int lanes = 8, vectors = 2, row_vectors = 8;
    static constexpr bool unrolls_chains = false;
    typedef int16_t Operand __attribute__((vector_size(lanes * sizeof(int16_t))));
    typedef int32_t Signed __attribute__((vector_size(lanes * sizeof(int32_t))));
    typedef uint32_t Sum __attribute__((vector_size(lanes * sizeof(uint32_t))));

    // Copied by memcpy, since a tap can point at any sample, and reading through an Operand
    // pointer would require the alignment of a whole vector.
    static Operand load(const int16_t* from) {
        Operand v;
        std::memcpy(&v, from, sizeof v);
        return v;
    }
    static Sum load(const uint32_t* from) {
        Sum v;
        std::memcpy(&v, from, sizeof v);
        return v;
    }
    static Operand splat(int16_t weight) { return Operand{} + weight; }
    static void put(Operand v, int16_t* to) { std::memcpy(to, &v, sizeof v); }

    template <Precision> static Sum add(Sum sum, Operand weight, Operand samples) {
#ifdef __AVX__      // each sample beside a zero
        // The broadcast takes the lowest lane alone, so `weight` must hold one value throughout,
        // as splat() makes it.
        const __m256i weights = _mm256_broadcastw_epi16(__m128i(weight));
        // Widening with zeros is right even for negative samples: -3 becomes the pair -3 and 0,
        // and madd gives -3 * w + 0 * w as a signed sum of 32 bits.
        return sum + Sum(_mm256_madd_epi16(_mm256_cvtepu16_epi32(__m128i(samples)), weights));
#else
        // Widened with their signs but multiplied as unsigned, where wrapping round is defined and
        // the low 32 bits are the same.
        return sum + Sum(__builtin_convertvector(weight, Signed)) * Sum(__builtin_convertvector(samples, Signed));
#endif
    }
    template <class V> static V plus(V a, V b) { return a + b; }
    template <class V> static V minus(V a, V b) { return a - b; }
    // Halves go upward; nothing overflows on the way.
    static Sum quarter(Sum v) { return Sum(Signed(v) >> 2) + (v >> 1 & 1); }
    // The shift has to be a signed one to keep the sign: -1 gives -1, and 7 gives 0.
    static Sum eighth(Sum v) { return Sum(Signed(v) >> 3); }          // rounded down
};
using Shorts = Requantised<ShortProducts>;
}

Tiles<uint8_t, int16_t> short_tiles() { return tiles_of<Shorts, orders::plain, by_rows>(); }
Tiles<uint8_t, uint32_t> word_tiles() { return tiles_of<Words, orders::plain, in_batches>(); }

void winograd(const Convolution<uint8_t>& c, void* scratch) {
    // The weights are declared as bytes, but the transformed ones are read as elements of 16 bits.
    Winograd<Shorts, BareSums<ShortProducts>>(c, reinterpret_cast<const int16_t*>(c.weights), scratch).run();
}

void volume_winograd(const Convolution<uint8_t>& c, uint8_t in_zero_point, void* scratch) {
    const auto* const weights = reinterpret_cast<const int16_t*>(c.weights);
    Winograd<Shorts, BareSums<ShortProducts>, true>(c, weights, scratch, in_zero_point).run();
}
}
