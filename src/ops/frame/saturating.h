// Arithmetic on a model's own multipliers, which may be anything: results stay within 64 bits.
#pragma once
#include <cstdint>

namespace ops {
constexpr int64_t saturated_sum(int64_t a, int64_t b) {
    int64_t sum = 0;
    return !__builtin_add_overflow(a, b, &sum) ? sum : a < 0 ? INT64_MIN : INT64_MAX;
}

constexpr int64_t saturated_product(int64_t a, int64_t b) {
    int64_t product = 0;
    return !__builtin_mul_overflow(a, b, &product) ? product : (a < 0) != (b < 0) ? INT64_MIN : INT64_MAX;
}

static_assert(saturated_sum(INT64_MAX, 1) == INT64_MAX && saturated_sum(-2, INT64_MIN) == INT64_MIN);
static_assert(saturated_product(INT64_MAX, -2) == INT64_MIN && saturated_product(INT64_MIN, -1) == INT64_MAX);
}
