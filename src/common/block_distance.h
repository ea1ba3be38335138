// How much two square blocks of 16-bit samples differ: what tile matching spends its time on.
//
//     const uint32_t d = squared_difference<16>(&a(y, x), a.pitch, &b(y + 1, x), b.pitch);
#pragma once
#include <cstddef>
#include <cstdint>

#include <opencv2/core/hal/intrin.hpp>

// The sum must fit into 32 bits, and a difference into 16.
template <int size> requires (size % 8 == 0)
inline uint32_t squared_difference(const int16_t* a, ptrdiff_t a_pitch, const int16_t* b, ptrdiff_t b_pitch) {
    cv::v_int32x4 sums = cv::v_setzero_s32();
    for (int y = 0; y < size; ++y, a += a_pitch, b += b_pitch)
        for (int x = 0; x < size; x += 8) {
            const cv::v_int16x8 d = cv::v_sub_wrap(cv::v_load(a + x), cv::v_load(b + x));
            sums = cv::v_dotprod_fast(d, d, sums);
        }
    return cv::v_reduce_sum(cv::v_reinterpret_as_u32(sums));
}

// The differences along a row, every eighth of them, must add up to less than 2¹⁶.
template <int size> requires (size % 8 == 0)
inline uint32_t absolute_difference(const int16_t* a, ptrdiff_t a_pitch, const int16_t* b, ptrdiff_t b_pitch) {
    cv::v_uint32x4 sums = cv::v_setzero_u32();
    for (int y = 0; y < size; ++y, a += a_pitch, b += b_pitch) {
        cv::v_uint16x8 row = cv::v_setzero_u16();
        for (int x = 0; x < size; x += 8)
            row = cv::v_add_wrap(row, cv::v_absdiff(cv::v_load(a + x), cv::v_load(b + x)));
        sums += cv::v_expand_low(row) + cv::v_expand_high(row);
    }
    return cv::v_reduce_sum(sums);
}
