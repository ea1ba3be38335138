// What stands beyond the edge of an input.
#pragma once
#include <algorithm>
#include <cstdint>

namespace ops {
// As layers store it. For samples 1 2 3: reflect gives 3 2 | 1 2 3 | 2 1, symmetric 2 1 | 1 2 3 | 3 2.
enum class BorderMode : uint32_t { constant, reflect, symmetric, replicate };

// The sample that stands for number i of `size`; −1: the border's constant value.
inline int border_index(BorderMode mode, int i, int size) {
    if (i >= 0 && i < size) return i;
    if (mode == BorderMode::constant || size < 1) return -1;
    if (mode == BorderMode::replicate || size == 1) return std::clamp(i, 0, size - 1);
    const int period = mode == BorderMode::reflect ? 2 * size - 2 : 2 * size;
    i = (i % period + period) % period;
    return i < size ? i : mode == BorderMode::reflect ? period - i : period - 1 - i;
}
}
