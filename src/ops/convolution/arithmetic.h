// How the sums of a tile begin, and what becomes of them. Each of these wraps the lanes L of one type, which know how
// to load and to multiply, and makes them an arithmetic for tile.h.
#pragma once
#include "ops/convolution/convolve.h"
#include "ops/convolution/sum_order.h"
#include "ops/frame/vector.h"
#include "ops/frame/vector_requantiser.h"

// Unrolled loops over arrays of vectors are what keeps those in registers.
#define UNROLLED _Pragma("GCC unroll 32")
#define ROLLED _Pragma("GCC unroll 1")

namespace ops {
// Floats and halves: from the bias, through the activation.
template <class L> struct Activated : L {
    using Sample = typename L::Data;
    using Out = Sample;
    using Sum = typename L::Sum;
    using Operand = Sum;

    explicit Activated(const Convolution<Sample>& c)
        : bias(c.bias), slopes(c.activation.slopes), kind(c.activation.kind), ceiling(c.activation.ceiling) {}

    [[gnu::always_inline]] Sum start(int channel, int) const { return L::splat(bias ? bias[channel] : Sample{}); }

    template <int count, class To> [[gnu::always_inline]] void store(int channel, Sum (&sums)[count], To to) const {
        if (kind == Act::prelu) {
            const Sum slope = L::splat(slopes ? slopes[channel] : Sample{});
            UNROLLED for (int v = 0; v < count; ++v) sums[v] = sums[v] <= Sum{} ? sums[v] * slope : sums[v];
        } else if (kind != Act::none) {
            const Sum top = L::constant(ceiling);
            UNROLLED for (int v = 0; v < count; ++v) sums[v] = L::clamp(sums[v], top);
        }
        UNROLLED for (int v = 0; v < count; ++v) L::put(sums[v], to(v));
    }

    const Sample *bias, *slopes;
    Act kind;
    float ceiling;
};

// What floats share with halves that are held as floats.
struct FloatLanes {
    using Sum = Vector<float>;
    static constexpr int lanes = ops::lanes<float>;

    static Sum constant(float value) { return ops::splat(value); }
    static Sum clamp(Sum v, Sum top) {
#ifdef __AVX__
        return _mm256_min_ps(top, v <= Sum{} ? Sum{} : v);        // of a NaN and a number it takes the second
#else
        return vminq_f32(vmaxq_f32(v, Sum{}), top);
#endif
    }
};

// Bytes: from the bias, to bytes again. Sums are unsigned, so that they wrap.
template <class L> struct Requantised : L {
    using Out = uint8_t;
    using Sum = typename L::Sum;

    explicit Requantised(const Convolution<uint8_t>& c) : bias(c.bias), numbers(c.requantisation) {}

    [[gnu::always_inline]] Sum start(int channel, int) const { return Sum{} + uint32_t(bias ? bias[channel] : 0); }

    template <int count, class To> [[gnu::always_inline]] void store(int channel, Sum (&sums)[count], To to) const {
        const int entry = numbers.entry(channel);
        const VectorRequantiser requantiser(numbers.multiplier[entry], numbers.shift[entry], numbers.out_zero_point);
        UNROLLED for (int v = 0; v < count; ++v) requantiser.store(sums[v], to(v));
    }

    const int32_t* bias;
    Requantisation numbers;
};

// Bytes: the sums themselves.
template <class L> struct BareSums : L {
    using Out = uint32_t;
    using Sum = typename L::Sum;

    explicit BareSums(const Convolution<uint8_t>&) {}
    Sum start(int, int) const { return Sum{}; }
    template <int count, class To> [[gnu::always_inline]] void store(int, Sum (&sums)[count], To to) const {
        UNROLLED for (int v = 0; v < count; ++v) {
            const Sum sum = sums[v];
            std::memcpy(to(v), &sum, sizeof sum);
        }
    }
};
}
