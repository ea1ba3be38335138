/*
 * Checks that weights fall from 255 as the score grows, more slowly with a larger sigma, that
 * score 511 gets 0 even at sigma 1e9, and that a missing table gives status 4.
 */
#include "burst/weight_lut.h"

#include <gtest/gtest.h>

TEST(WeightLut, FallsFromFullWeightToNone) {
    uint8_t lut[weight_lut_size];
    const struct { float sigma; int score, weight; } cases[] = {
        {1.2f, 0, 255}, {1.2f, 10, 223}, {1.2f, 25, 111}, {1.2f, 50, 9},
        {6, 25, 216}, {6, 50, 131}, {6, 100, 18}, {1e9f, 511, 0}};
    for (const auto& c : cases) {
        EXPECT_EQ(QHDRP_BuildWeightLut(lut, 5, c.sigma), 0);
        EXPECT_EQ(lut[c.score], c.weight) << c.sigma << ' ' << c.score;
    }
    EXPECT_EQ(QHDRP_BuildWeightLut(nullptr, 5, 1), 4);
}
