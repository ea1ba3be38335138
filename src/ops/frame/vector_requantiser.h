// requantise() for a vector of sums at a time, with the same bytes.
//
//     const VectorRequantiser requantiser(multiplier, shift, zero_point);       // a shift of 0 … 63
//     requantiser.store(sums, out);             // a register of 32-bit sums, or eight of them; taken as signed
#pragma once
#include "ops/frame/vector.h"

namespace ops {
class VectorRequantiser {
public:
    VectorRequantiser(int32_t multiplier, int shift, uint8_t zero_point)
        : multiplier(multiplier), shift(shift), zero_point(zero_point) {}

#ifdef __AVX__
    template <class Sums> [[gnu::always_inline]] void store(Sums sums, uint8_t* to) const {
        const __m256i even = __m256i(sums), odd = _mm256_srli_epi64(even, 32);
        const __m256i words = _mm256_blend_epi32(scaled(even), _mm256_slli_epi64(scaled(odd), 32), 0xaa);
        const __m128i shorts = _mm_packs_epi32(_mm256_castsi256_si128(words), _mm256_extracti128_si256(words, 1));
        const __m128i moved = _mm_add_epi16(shorts, _mm_set1_epi16(zero_point));
        _mm_storeu_si64(to, _mm_packus_epi16(moved, moved));
    }

private:
    // The lower word of each long, rounded, and cut where no zero point brings it back into a byte.
    [[gnu::always_inline]] __m256i scaled(__m256i sums) const {
        constexpr long long beyond = 256;
        __m256i v = _mm256_mul_epi32(sums, _mm256_set1_epi32(multiplier));
        if (shift > 0) v = ((v >> (shift - 1)) + 1) >> 1;
        v = v < -beyond ? __m256i{} - beyond : v;
        return v > beyond ? __m256i{} + beyond : v;
    }
#else
    template <class Sums> [[gnu::always_inline]] void store(Sums sums, uint8_t* to) const {
        constexpr size_t registers = sizeof sums / sizeof(int32x4_t);
        int32x4_t parts[registers];
        std::memcpy(parts, &sums, sizeof sums);
        const int16x4_t low = scaled(parts[0]), high = registers > 1 ? scaled(parts[registers - 1]) : low;
        const uint8x8_t bytes = vqmovun_s16(vqaddq_s16(vcombine_s16(low, high), vdupq_n_s16(zero_point)));
        std::memcpy(to, &bytes, sizeof sums / sizeof(int32_t));
    }

private:
    // Rounded, and saturated to 16 bits.
    [[gnu::always_inline]] int16x4_t scaled(int32x4_t sums) const {
        const int64x2_t right = vdupq_n_s64(-shift);
        const int64x2_t low = vrshlq_s64(vmull_n_s32(vget_low_s32(sums), multiplier), right),
                        high = vrshlq_s64(vmull_high_n_s32(sums, multiplier), right);
        return vqmovn_s32(vqmovn_high_s64(vqmovn_s64(low), high));
    }
#endif

    int32_t multiplier;
    int shift;
    int16_t zero_point;
};
}
