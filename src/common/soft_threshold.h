// Draws a difference towards 0 by the threshold; what lies within it becomes 0.
//
//     value = mean + soft_threshold(value - mean, noise);
#pragma once
#include <algorithm>

constexpr int soft_threshold(int difference, int threshold) {
    return difference < -threshold ? difference + threshold : std::max(difference - threshold, 0);
}
static_assert(soft_threshold(9, 4) == 5 && soft_threshold(-9, 4) == -5 && soft_threshold(-3, 4) == 0);
