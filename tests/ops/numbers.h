// Numbers for tests, drawn from a seed.
#pragma once
#include <cstddef>
#include <vector>

// From −3 to 3, so that sums are exact in any order.
std::vector<float> whole_numbers(size_t count, unsigned seed);
// From −1 to 1, in thousandths.
std::vector<float> fractions(size_t count, unsigned seed);
