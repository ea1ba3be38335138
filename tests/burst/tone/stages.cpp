/*
 * Checks the stages of tone mapping one at a time on small planes. The half-scale steps are
 * compared sample by sample with rounded_mean over the taps that halving_taps and doubling_taps
 * list, while the other stages must give numbers worked out beforehand. Odd lengths and sizes of a
 * single row or column are there for the taps at the ends.
 */
#include <gtest/gtest.h>

#include "burst/tone/exposure_fusion.h"
#include "burst/tone/half_scale.h"
#include "burst/tone/shading_grid.h"
#include "burst/tone/tone_map_luma.h"

namespace {
// The samples along one axis that go into place i of the half plane, each as often as it counts.
std::vector<int> halving_taps(int i, int length) {
    // Nothing lies before the first sample, so samples 0 and 1 count equally here; a length of 1
    // gives {0, 0}.
    if (i == 0) return {0, std::min(1, length - 1)};
    if (2 * i == length - 1) return {length - 2, length - 1};
    return {2 * i - 1, 2 * i, 2 * i, 2 * i + 1};
}
// Odd places lie between two half samples and even ones on one: place 3 of 5 averages 1 and 2, but
// place 5 of 6 is the last and takes 2 alone.
std::vector<int> doubling_taps(int i, int length) {
    return i % 2 && i != length - 1 ? std::vector{i / 2, i / 2 + 1} : std::vector{i / 2};
}
int rounded_mean(const cv::Mat1s& plane, const std::vector<int>& rows, const std::vector<int>& cols) {
    double sum = 0;
    for (const int y : rows)
        for (const int x : cols) sum += plane(y, x);
    // Rounds once for the whole block, and halves go up below zero too: -2.5 becomes -2.
    return int(std::floor(sum / double(rows.size() * cols.size()) + 0.5));
}
}

TEST(HalfScale, BothWaysAgreeWithTheirTaps) {
    for (const cv::Size size : {cv::Size(1, 1), {2, 2}, {3, 3}, {5, 5}, {1, 6}, {7, 1}, {38, 9}, {37, 10}}) {
        cv::Mat1s full(size), half(half_size(size)), again(size);
        cv::randu(full, -30000, 30000);
        QHDRP_Downsample2x(full, half);
        QHDRP_Upsample2x(again, half);
        for (int y = 0; y < half.rows; ++y)
            for (int x = 0; x < half.cols; ++x)
                ASSERT_EQ(half(y, x), rounded_mean(full, halving_taps(y, full.rows), halving_taps(x, full.cols)))
                    << size;
        for (int y = 0; y < full.rows; ++y)
            for (int x = 0; x < full.cols; ++x)
                ASSERT_EQ(again(y, x), rounded_mean(half, doubling_taps(y, full.rows), doubling_taps(x, full.cols)))
                    << size;
    }
}

TEST(ExposureFusion, AWeightOf128GivesTheDarkExposureAndNoneTheBrightOne) {
    cv::Mat1b dark(21, 50), bright(21, 50);
    cv::randu(dark, 0, 100);
    cv::randu(bright, 100, 256);
    for (const int weight : {0, 128}) {
        cv::Mat1s fused(dark.size());
        fuse_two_exposures(nullptr, dark, bright, cv::Mat1b(dark.size(), uint8_t(weight)), fused);
        const cv::Mat1s expected = cv::Mat1s(weight ? dark : bright) * 16 + 8;
        // The other exposure can shift a level by at most 255 * 16 / 256, just under 16, which
        // leaves about 8 for rounding.
        EXPECT_LE(cv::norm(fused, expected, cv::NORM_INF), 24) << weight;   // the other one still counts 1 / 256
    }
}

TEST(ShadingGrid, GainsLieOnAndBetweenTheNodes) {
    std::vector<int32_t> row(160);
    // Gains count in 1/1024. The mean of the two node values in column 5 is 1.876, and 1.876 /
    // 1.0116 * 1024 gives 1899.
    shading_gains(60, {160, 120}, row);
    EXPECT_EQ(row[80], 1024);
    EXPECT_EQ(row[5], 1899);     // halfway from 1.9958 to 1.7562, over 1.0116
    shading_gains(0, {160, 120}, row);
    EXPECT_EQ(row[0], 2726);
}

TEST(ToneMapLuma, SettingsMoveTheRangeAndBendTheCurve) {
    const struct { QHDRP_RunParams run; int16_t other, level; int tone; } cases[] = {
        {{}, 0, 0, 1}, {{}, 0, 2048, 511}, {{}, 0, 4095, 1023},
        {{}, -100, 0, 20}, {{}, -100, -100, 1},              // black lies at -80
        {{}, 8190, 4095, 511},
        {{.toneBlackLift = 100}, 0, 400, 1},
        {{.toneWhiteCut = 10}, 0, 1600, 400}, {{.toneWhiteCut = 10}, 0, 3686, 1023},
        {{.toneWhiteCut = 10}, 0, 4000, 1023},
        {{.toneWhiteCut = 100}, 0, 1000, 1},                 // no range is left
        {{.toneGamma = 100}, 0, 1025, 512}, {{.toneHighlight = 50}, 0, 2048, 708},
        {{.toneContrast = 20}, 0, 1021, 231}, {{.toneContrast = 20}, 0, 3075, 793},
        {{.toneBlackLift = INT_MAX, .toneWhiteCut = INT_MIN}, 0, 0, 1023}};
    for (const auto& c : cases) {
        // The other sample takes part in setting the range: next to 8190 a level of 4095 falls to
        // 511, about half of 1023, though it reaches 1023 next to 0.
        const cv::Mat1s luma = (cv::Mat1s(1, 2) << c.other, c.level);
        cv::Mat1w tones(1, 2);
        QHDRP_ToneMapLuma(tones, luma, &c == cases ? nullptr : &c.run);
        EXPECT_EQ(tones(1), c.tone) << &c - cases;
    }
}
