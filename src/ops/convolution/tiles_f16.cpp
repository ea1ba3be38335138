// The tiles of halves. On Arm this file is compiled for processors that compute in half.
#include "ops/convolution/winograd_driver.h"

namespace ops {
namespace {
// Halves held as floats: for orders with steps in single precision, and for all of them on x86, which only has to be
// exact. The product of two halves is exact as a float, and their sum rounds to half as if it had been.
struct WidenedProducts : FloatLanes {
    using Data = Half;
    static constexpr int vectors = 2, row_vectors = 4;
    static constexpr bool unrolls_chains = false;

#ifdef __AVX__
    static Sum splat(Half weight) { return _mm256_cvtph_ps(_mm_set1_epi16(int16_t(weight.bits))); }
    static Sum to_half(Sum v) { return _mm256_cvtph_ps(_mm256_cvtps_ph(v, _MM_FROUND_TO_NEAREST_INT)); }
#else
    static Sum splat(Half weight) { return vcvt_f32_f16(vreinterpret_f16_u16(vdup_n_u16(weight.bits))); }
    static Sum to_half(Sum v) { return vcvt_f32_f16(vcvt_f16_f32(v)); }
#endif
    static Sum load(const Half* from) { return load_floats(from); }
    static void put(Sum v, Half* to) { store_floats(v, to); }

    // An inexact sum takes the neighbour whose last bit is set: no tie that the second rounding would get wrong.
    static Sum sum_to_odd(Sum a, Sum b) {
        using Bits = Vector<int32_t>;
        const Sum sum = a + b, of_b = sum - a, error = (a - (sum - of_b)) + (b - of_b);
        const Bits inexact = (error < 0) | (error > 0), too_large = inexact & ((Bits(sum) ^ Bits(error)) >> 31);
        return Sum((Bits(sum) + too_large) | (inexact & 1));
    }

    template <Precision precision> static Sum add(Sum sum, Sum weight, Sum samples) {
        if constexpr (precision == Precision::own) return to_half(sum_to_odd(weight * samples, sum));
        else if constexpr (precision == Precision::mixed) return to_half(fused_add(weight, samples, sum));
        else return fused_add(weight, samples, sum);
    }
    template <Precision precision = Precision::own> static Sum plus(Sum a, Sum b) {
        return precision == Precision::single ? a + b : to_half(a + b);
    }
    static Sum minus(Sum a, Sum b) { return to_half(a - b); }
};
using Widened = Activated<WidenedProducts>;

#ifdef __AVX__
using Halves = Widened;
#else
struct HalfProducts {
    using Data = Half;
    using Sum = float16x8_t;
    static constexpr int lanes = 8, vectors = 5, row_vectors = 12;
    static constexpr bool unrolls_chains = true;

    static Sum constant(float value) { return vdupq_n_f16(float16_t(value)); }
    static Sum load(const Half* from) { return vreinterpretq_f16_u16(vld1q_u16(&from->bits)); }
    static Sum splat(const Half& weight) {
        float16_t value;
        std::memcpy(&value, &weight, sizeof value);
        return vdupq_n_f16(value);
    }
    static void put(Sum v, Half* to) { vst1q_u16(&to->bits, vreinterpretq_u16_f16(v)); }
    static Sum clamp(Sum v, Sum top) { return vminq_f16(vmaxq_f16(v, Sum{}), top); }
    template <Precision> static Sum add(Sum sum, Sum weight, Sum samples) { return vfmaq_f16(sum, samples, weight); }
    template <Precision = Precision::own> static Sum plus(Sum a, Sum b) { return vaddq_f16(a, b); }
    static Sum minus(Sum a, Sum b) { return vsubq_f16(a, b); }
};
using Halves = Activated<HalfProducts>;
#endif

template <const SumOrder& order, int uses, class A = std::conditional_t<order.needs_floats, Widened, Halves>>
constexpr OrderedTiles<Half> row = {&order, tiles_of<A, order, uses>()};
constexpr OrderedTiles<Half> table[] = {
    row<orders::plain, in_batches | by_rows>,
    row<orders::mixed, in_batches | by_columns>,
    row<orders::two_chains, in_batches>,
    row<orders::channel_pairs, in_batches>,
    row<orders::mixed_aside, in_batches>,
    row<orders::columns_3012, in_batches>,
    row<orders::columns_2301, in_batches>,
    row<orders::single_aside, in_batches>,
    row<orders::upper_5x5, in_batches | by_columns>,
    row<orders::lower_5x5, in_batches | by_columns>,
    row<orders::rows_34012, in_batches | by_columns>,
    row<orders::columns_012, by_columns>,
    row<orders::columns_021, by_columns>,
    row<orders::two_chains_stride_3, by_columns>,
    row<orders::middle_column_single, by_columns>,
    row<orders::even_and_odd_columns, by_columns>,
};
}

Tiles<Half, Half> half_tiles(const SumOrder* order) { return find_tiles(table, order); }

void winograd(const Convolution<Half>& c, void* scratch) { Winograd<Halves, Halves>(c, c.weights, scratch).run(); }
}
