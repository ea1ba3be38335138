// Vector registers of any processor, through the compiler's own vector types.
//
//     Vector<float> sum = splat(bias);
//     sum = fused_add(splat(weight), load(row + x), sum);        // rounds once, like one instruction
//     store(sum, out + x);
#pragma once
#include <cstring>
#include <utility>

#ifdef __AVX__
#include <immintrin.h>
#else
#include <arm_neon.h>
#endif

#include "ops/frame/half.h"

namespace ops {
#ifdef __AVX__
constexpr int register_bytes = 32, register_count = 16;
#else
constexpr int register_bytes = 16, register_count = 32;
#endif

template <class T> struct VectorOf { typedef T type __attribute__((vector_size(register_bytes))); };
template <class T> using Vector = typename VectorOf<T>::type;
template <class T> constexpr int lanes = register_bytes / int(sizeof(T));

template <class T> inline Vector<T> load(const T* from) {
    Vector<T> v;
    std::memcpy(&v, from, sizeof v);
    return v;
}

template <class T> inline void store(const Vector<T>& v, T* to) { std::memcpy(to, &v, sizeof v); }

// Floats, whichever way they are stored. Halves are rounded to the nearest, ties to even.
inline Vector<float> load_floats(const float* from) { return load(from); }
inline void store_floats(const Vector<float>& v, float* to) { store(v, to); }
#ifdef __AVX__
inline Vector<float> load_floats(const Half* from) {
    return _mm256_cvtph_ps(_mm_loadu_si128(reinterpret_cast<const __m128i*>(from)));
}
inline void store_floats(const Vector<float>& v, Half* to) {
    __m128i halves = _mm256_cvtps_ph(v, _MM_FROUND_TO_NEAREST_INT);
    asm("" : "+x"(halves));         // or clang lets the conversion store them, which AMD's processors do slowly
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), halves);
}
#else
inline Vector<float> load_floats(const Half* from) { return vcvt_f32_f16(vreinterpret_f16_u16(vld1_u16(&from->bits))); }
inline void store_floats(const Vector<float>& v, Half* to) {
    vst1_u16(&to->bits, vreinterpret_u16_f16(vcvt_f16_f32(v)));
}
#endif

// The rest of a row, less than a vector: the other lanes are loaded as 0, and not stored.
template <class T> inline Vector<float> load_floats(const T* from, int count) {
    T some[lanes<float>] = {};
    std::memcpy(some, from, size_t(count) * sizeof(T));
    return load_floats(some);
}
template <class T> inline void store_floats(const Vector<float>& v, T* to, int count) {
    T all[lanes<float>];
    store_floats(v, all);
    std::memcpy(to, all, size_t(count) * sizeof(T));
}

// Every other sample of two vectors, from the first or the second on.
template <int first, class V> inline V every_other(const V& a, const V& b) {
    return [&]<int... i>(std::integer_sequence<int, i...>) {
        return __builtin_shufflevector(a, b, first + 2 * i...);
    }(std::make_integer_sequence<int, int(sizeof(V) / sizeof a[0])>());
}

// Two vectors' worth of samples: those at even places, and those at odd ones.
template <class T> inline std::pair<Vector<T>, Vector<T>> load_pairs(const T* from) {
#ifdef __AVX__
    // Shuffles are quick only within the halves of a register, so the halves are sorted as they come.
    if constexpr (std::is_same_v<T, float>) {
        const __m256 a = _mm256_loadu2_m128(from + 8, from), b = _mm256_loadu2_m128(from + 12, from + 4);
        return {_mm256_shuffle_ps(a, b, 0x88), _mm256_shuffle_ps(a, b, 0xdd)};
    }
#endif
    const Vector<T> a = load(from), b = load(from + lanes<T>);
    return {every_other<0>(a, b), every_other<1>(a, b)};
}

inline Vector<float> splat(float x) {
#ifdef __AVX__
    return _mm256_set1_ps(x);
#else
    return vdupq_n_f32(x);
#endif
}

// a · b + c. The build keeps a multiplication and an addition apart; only this one function joins them.
inline Vector<float> fused_add(const Vector<float>& a, const Vector<float>& b, const Vector<float>& c) {
#ifdef __AVX__
    return _mm256_fmadd_ps(a, b, c);
#else
    return vfmaq_f32(c, a, b);
#endif
}

// Holds a value in its register. On x86 the compiler would rather read it from memory again for each use.
inline void keep([[maybe_unused]] Vector<float>& v) {
#ifdef __AVX__
    asm("" : "+x"(v));
#endif
}
}
