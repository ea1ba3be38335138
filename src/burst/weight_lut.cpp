/*
 * Tabulates a bell curve that turns a difference score into a weight.
 */
#include "burst/weight_lut.h"

#include <cmath>

#include "common/fixed_point.h"

int32_t QHDRP_BuildWeightLut(uint8_t* lut, int32_t n, float sigma) {
    if (!lut) return 4;
    for (int score = 0; score < weight_lut_size; ++score) {
        // For n = 16 a score of 256 is q = 1, which at sigma 1 gives 94.
        const float q = float(score) / float(n * n);
        lut[score] = to_int<uint8_t>(255 * float(std::exp(double(-(q * q) / sigma))) + 0.5f);
    }
    lut[weight_lut_size - 1] = 0;
    return 0;
}
