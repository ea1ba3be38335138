/*
 * Draws repeatable test values: each call seeds its own generator and takes remainders directly,
 * because the standard distributions may differ between libraries.
 */
#include "numbers.h"

#include <random>

std::vector<float> whole_numbers(size_t count, unsigned seed) {
    std::mt19937 random(seed);
    std::vector<float> values(count);
    // The remainder is unsigned, so without the cast to int 0 − 3 would wrap.
    for (float& v : values) v = float(int(random() % 7) - 3);
    return values;
}

std::vector<float> fractions(size_t count, unsigned seed) {
    std::mt19937 random(seed);
    std::vector<float> values(count);
    for (float& v : values) v = float(random() % 2001) / 1000 - 1;
    return values;
}
