// Fixed point, and the conversions that x86 and Arm do differently: the Arm way everywhere.
//
// Qn counts in steps of 1/2ⁿ.
#pragma once
#include <cstdint>
#include <limits>
#include <type_traits>

// Halves round up, below zero too; vector and GPU code give the same bits.
template <int n> requires (n > 0)
constexpr int32_t round_shift(int64_t v) { return int32_t((v + (int64_t{1} << (n - 1))) >> n); }

template <int n> constexpr int32_t mul_q(int32_t a, int32_t b) { return round_shift<n>(int64_t{a} * b); }

// Cut off, towards minus infinity.
template <int n> constexpr int32_t mul_q_down(int32_t a, int32_t b) { return int32_t((int64_t{a} * b) >> n); }

static_assert(mul_q<8>(3, 128) == 2 && mul_q<8>(-3, 128) == -1);             // 1.5 and -1.5
static_assert(mul_q_down<8>(3, 128) == 1 && mul_q_down<8>(-3, 128) == -2);

// Cuts towards zero, stays within the type, and turns NaN into 0.
template <class Int = int32_t, class Float> constexpr Int to_int(Float v) {
    using Limits = std::numeric_limits<Int>;
    if (v != v) return 0;
    if (v <= Float(Limits::min())) return Limits::min();
    if (v >= Float(Limits::max())) return Limits::max();
    return Int(v);
}
static_assert(to_int(-1.7f) == -1 && to_int(3e9f) == INT32_MAX && to_int<uint8_t>(-4.0) == 0);
static_assert(to_int(std::numeric_limits<float>::quiet_NaN()) == 0);

// 0 where the divisor is 0.
template <class Int> constexpr Int quotient(Int a, std::type_identity_t<Int> b) {
    if (b == 0) return 0;
    if constexpr (std::is_signed_v<Int>)
        if (b == -1) return Int(0 - std::make_unsigned_t<Int>(a));
    return a / b;
}
static_assert(quotient(7, 0) == 0 && quotient(-7, 2) == -3 && quotient(INT32_MIN, -1) == INT32_MIN);
