// The pass along a row of the bilinear resizers. All kernels of a kind give the same values.
//
// A gather kernel fetches each sample by itself. A span kernel is for rows where every block of 8 columns draws on a
// window of at most so many pixels: it loads the window, and picks from it in the registers.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>

#ifdef __aarch64__
#include <arm_neon.h>
#elif defined(__SSSE3__)
#include <tmmintrin.h>
#endif

constexpr int block_columns = 8;

// Where the columns of the destination lie: between a pixel of the source and the next one.
struct ColumnTaps {
    int count;
    int32_t* first;            // for each column: that pixel
    uint8_t* weights;          // for each sample: of the next pixel, Q8
    uint8_t* places;           // for each sample: its byte in the window of its block, modulo 256
    int reach = 0;             // px: how far the farthest next pixel lies from the start of its window
};

using EightBytes = uint8_t __attribute__((vector_size(8)));
using EightWords = uint16_t __attribute__((vector_size(16)));
constexpr int table_bytes = 16;

// Bytes of a table by their places; 0 for a place beyond it.
inline EightBytes look_up(const uint8_t* table, EightBytes places) {
#ifdef __aarch64__
    return EightBytes(vqtbl1_u8(vld1q_u8(table), uint8x8_t(places)));
#elif defined(__SSSE3__)
    const __m128i marked = _mm_cvtsi64_si128(int64_t(places | EightBytes(places >= table_bytes)));
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(table));
    return EightBytes(_mm_cvtsi128_si64(_mm_shuffle_epi8(bytes, marked)));
#else
    EightBytes found;
    for (int i = 0; i < block_columns; ++i) found[i] = places[i] < table_bytes ? table[places[i]] : 0;
    return found;
#endif
}

template <int window_bytes> EightWords pick_from_window(const uint8_t* window, EightBytes places) {
    EightBytes found = {};
    for (int start = 0; start < window_bytes; start += table_bytes)
        found |= look_up(window + start, places - uint8_t(start));
    return __builtin_convertvector(found, EightWords);
}

// Words receive both pixels, mixed, in Q8; bytes receive the first pixel alone. A span of 0 gathers.
template <int channels, int span, class Sample>
void resize_row(std::span<const uint8_t> source, Sample* out, const ColumnTaps& taps) {
    constexpr bool mixes = sizeof(Sample) == 2;
    constexpr int window_bytes = (span * channels + table_bytes - 1) / table_bytes * table_bytes;
    const int row_bytes = int(source.size()), count = taps.count;
    int x = 0;
    for (; span > 0 && x + block_columns <= count; x += block_columns) {
        if (taps.first[x] * channels + window_bytes > row_bytes) break;
        const uint8_t* const window = source.data() + taps.first[x] * channels;
        for (int i = x * channels; i < (x + block_columns) * channels; i += block_columns) {
            EightBytes places, weights;
            std::memcpy(&places, taps.places + i, sizeof places);
            const EightWords left = pick_from_window<window_bytes>(window, places);
            if constexpr (mixes) {
                std::memcpy(&weights, taps.weights + i, sizeof weights);
                const EightWords right = pick_from_window<window_bytes>(window, places + uint8_t{channels});
                const EightWords mixed = (left << 8) + (right - left) * __builtin_convertvector(weights, EightWords);
                std::memcpy(out + i, &mixed, sizeof mixed);
            } else {
                const EightBytes picked = __builtin_convertvector(left, EightBytes);
                std::memcpy(out + i, &picked, sizeof picked);
            }
        }
    }
    for (; x < count; ++x) {
        const uint8_t* const left = source.data() + taps.first[x] * channels;
        const uint8_t* const right = source.data() + std::min((taps.first[x] + 1) * channels, row_bytes - channels);
        for (int c = 0, i = x * channels; c < channels; ++c, ++i)
            out[i] = Sample(mixes ? (left[c] << 8) + (right[c] - left[c]) * taps.weights[i] : left[c]);
    }
}

template <class Sample> using RowKernel = void (*)(std::span<const uint8_t>, Sample*, const ColumnTaps&);

constexpr RowKernel<uint16_t> resize_row_luma_span8 = resize_row<1, 8>, resize_row_luma_span16 = resize_row<1, 16>,
                              resize_row_luma_span24 = resize_row<1, 24>, resize_row_luma_span32 = resize_row<1, 32>,
                              resize_row_luma_gather = resize_row<1, 0>;
constexpr RowKernel<uint8_t> resize_row_chroma_span8 = resize_row<2, 8>, resize_row_chroma_span16 = resize_row<2, 16>,
                             resize_row_chroma_span24 = resize_row<2, 24>, resize_row_chroma_span32 = resize_row<2, 32>,
                             resize_row_chroma_gather = resize_row<2, 0>;
constexpr RowKernel<uint16_t> resize_row_bgr_span8 = resize_row<3, 8>, resize_row_bgr_span16 = resize_row<3, 16>,
                              resize_row_bgr_span24 = resize_row<3, 24>, resize_row_bgr_span32 = resize_row<3, 32>,
                              resize_row_bgr_gather = resize_row<3, 0>;

struct RowKernels {
    RowKernel<uint16_t> luma;
    RowKernel<uint8_t> chroma;
    RowKernel<uint16_t> bgr;
};

// Those with the smallest window that will do.
inline RowKernels row_kernels(const ColumnTaps& taps) {
    constexpr RowKernels by_span[] = {
        {resize_row_luma_span8, resize_row_chroma_span8, resize_row_bgr_span8},
        {resize_row_luma_span16, resize_row_chroma_span16, resize_row_bgr_span16},
        {resize_row_luma_span24, resize_row_chroma_span24, resize_row_bgr_span24},
        {resize_row_luma_span32, resize_row_chroma_span32, resize_row_bgr_span32},
        {resize_row_luma_gather, resize_row_chroma_gather, resize_row_bgr_gather},
    };
    constexpr int span_step = 8;
    return by_span[std::min(taps.reach / span_step, int(std::size(by_span)) - 1)];
}
