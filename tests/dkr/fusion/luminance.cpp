/*
 * Checks how a Bayer frame is split into a gamma-coded luminance and, for each sample, its ratio
 * to the luminance, and how the two are joined again. The ratio counts in units of 1/16384 and
 * ends at 32767, just below two. Splitting takes a gamma table and joining takes one with the
 * inverse exponent, so the two must be made for the same depth.
 */
#include <gtest/gtest.h>

#include "dkr/fusion/luminance.h"
#include "isp/demosaic.h"
#include "support/night_burst.h"
#include "support/rows.h"

TEST(Luminance, GammaTablesGoThereAndBack) {
    const std::vector<uint16_t> gamma = calc_gammaTable(12, 2.2f), degamma = calc_degammaTable(12, 1 / 2.2f);
    EXPECT_EQ(gamma[0], 0);
    EXPECT_EQ(gamma[12], 83);
    EXPECT_EQ(gamma[4095], 4095);
    EXPECT_EQ(gamma[2048], 2927);
    // Rounding costs little on the way back: 2048 goes to 2927 and returns as 2046, 12 goes to 83
    // and returns as 11.
    EXPECT_EQ(degamma[2927], 2046);
    EXPECT_EQ(degamma[83], 11);
}

TEST(Luminance, SplitAndJoinedAgainReturnsTheFrame) {
    const std::vector<uint16_t> gamma = calc_gammaTable(14, 2.3f), degamma = calc_degammaTable(14, 1 / 2.3f);
    for (int pattern = 0; pattern < 4; ++pattern) {
        const NightBurst burst = shoot({.pattern = pattern, .ev = {0}});
        const cv::Mat1w frame = burst.frames[0];
        cv::Mat luminance(frame.size(), CV_16SC1), ratio(frame.size(), CV_16SC1), joined(frame.size(), CV_16SC1);
        bayerCvtYRatio(frame, luminance, ratio, pattern, gamma);
        YRatioCvtBayer(luminance, ratio, joined, degamma);
        int checked = 0;
        // Dark samples are left out, as a step of rounding weighs more there, and so are ratios at
        // the limit, which no longer tell the sample.
        for (int y = 0; y < frame.rows; ++y)
            for (int x = 0; x < frame.cols; ++x)
                if (frame(y, x) > 200 && ratio.at<int16_t>(y, x) < 32767) {
                    ++checked;
                    ASSERT_NEAR(joined.at<uint16_t>(y, x), frame(y, x), 0.01 * frame(y, x)) << y << ' ' << x;
                }
        // Keeps the test from passing with next to nothing compared.
        EXPECT_GT(checked, frame.rows * frame.cols * 9 / 10);
    }
}

// An isolated sample exceeds the luminance around it more than a ratio can say.
TEST(Luminance, RatiosStayBelowTwo) {
    cv::Mat1w frame(16, 16, uint16_t(100));
    frame(0, 0) = frame(8, 8) = frame(15, 15) = 16383;
    cv::Mat luminance(frame.size(), CV_16SC1), ratio(frame.size(), CV_16SC1);
    bayerCvtYRatio(frame, luminance, ratio, QBP_RGGB, calc_gammaTable(14, 2.3f));
    double least, most;
    cv::minMaxLoc(ratio, &least, &most);
    EXPECT_GT(least, 0);
    EXPECT_EQ(most, 32767);
}

TEST(Luminance, StripsGiveWhatTheWholeFrameDoes) {
    const cv::Mat1w frame = cv::min(shoot({.size = {200, 102}, .pattern = QBP_GBRG, .ev = {0}}).frames[0] * 4, 16383);
    std::vector<uint16_t> plain(16384);
    // A table that changes nothing, so that the luminance can be compared directly.
    for (size_t i = 0; i < plain.size(); ++i) plain[i] = uint16_t(i);
    cv::Mat luminance(frame.size(), CV_16SC1), ratio = luminance.clone(), rgb(luminance.size(), CV_16SC3);
    const ShuffledRows shuffled;
    bayerCvtYRatio(frame, luminance, ratio, QBP_GBRG, plain, 1);

    const float matrix[9] = {1.6328125f, -0.6171875f, -0.015625f,
                             -0.171875f, 1.3828125f, -0.2109375f,
                             0.125f, -0.2046875f, 1.2796875f};
    raw_engine::demosaic(frame, rgb, QBP_GBRG, 1);
    raw_engine::linear_srgb(rgb, matrix, 14);
    for (int y = 0; y < rgb.rows; ++y)
        for (int x = 0; x < rgb.cols; ++x) {
            const cv::Vec3s c = rgb.at<cv::Vec3s>(y, x);
            // Gray keeps its level: (2 x 3c + 10c) / 16 = c. A single channel at 1600 gives (3200
            // + 16000) / 16 = 1200, well above the mean.
            const int level = (2 * (c[0] + c[1] + c[2]) + 10 * std::max({c[0], c[1], c[2]})) / 16;
            ASSERT_EQ(luminance.at<int16_t>(y, x), level) << y << ' ' << x;
            ASSERT_EQ(ratio.at<int16_t>(y, x), std::min((frame(y, x) << 14) / (level + 1), 32767)) << y << ' ' << x;
        }
}
