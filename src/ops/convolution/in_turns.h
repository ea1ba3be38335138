// Shuffles two vectors into one another, as the outputs of two phases lie in a row.
#pragma once
#include <utility>

namespace ops {
// The lanes of two vectors in turns: the first half of them, or the second.
template <int half, class V> V in_turns(V a, V b) {
    constexpr int lanes = sizeof a / sizeof a[0];
    return [&]<int... i>(std::integer_sequence<int, i...>) {
        return __builtin_shufflevector(a, b, (half * lanes / 2 + i / 2 + i % 2 * lanes)...);
    }(std::make_integer_sequence<int, lanes>());
}
}
