// The transfer curve of ITU-R BT.709: what the eye sees of linear light.
//
//     const std::vector<uint8_t> gray = gray_table(1023);       // gray[100] is 73
#pragma once
#include <cmath>
#include <cstdint>
#include <vector>

// Both 0 … 1. The slope is such that the straight piece meets the curved one.
inline double gamma_encoded(double linear) {
    return linear < 0.018 ? 4.513774668618915 * linear : 1.099 * std::pow(linear, 0.45) - 0.099;
}

// From a luminance of 0 … white to 8 bits.
inline std::vector<uint8_t> gray_table(int white) {
    std::vector<uint8_t> table;
    for (int i = 0; i <= white; ++i) table.push_back(uint8_t(255 * gamma_encoded(double(i) / white) + 0.5));
    return table;
}
