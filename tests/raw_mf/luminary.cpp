/*
 * Compares calcLuminary with a plain version of its arithmetic, sample by sample. Random Bayer
 * samples and gains go through black level, lens gain and ISP gain into four corrected sites,
 * those give one luminance, and that picks a gray from the table. The luminance is checked against
 * the sites the function itself returned, so an error in one step isn't reported again in the
 * next.
 */
#include "raw_mf/luminary.h"

#include <gtest/gtest.h>

#include "common/gamma_curve.h"
#include "support/raw_over.h"

namespace {
// Works at 14 bits with gains in 1024ths. Light below black stays negative, and only the top is
// cut to 16383.
int plain_correction(const _tag_RAWImage& frame, int site, int sample, int gain) {
    const auto black = [&](int at) { return frame.blackLevel[channel_at(frame.bayer, at)] << (14 - frame.bitDepth); };
    // Stretches the range so that white stays at 16383 once black is taken off. Black 1024 and
    // ispGain 1 give 1092. Site 0 sets the scale for all four sites. At high gains the later
    // product passes 32 bits.
    const int64_t scale = int64_t(frame.ispGain * 1024 * 16383 / float(16383 - black(0)) + 0.5f);
    const int light = (sample << (14 - frame.bitDepth)) - black(site);
    return int(std::clamp<int64_t>(((light * gain >> 10) * scale) >> 10, -32768, 16383));
}

// Four samples of 1600 give 50 for each column and 200 in all. With the last at 1664, its column
// gives 51 + 1 and the result is 204.
int plain_luminance(cv::Vec4s c) {
    const auto column = [](int upper, int lower) {
        return (cv::saturate_cast<short>(upper + lower) >> 6) + std::abs(cv::saturate_cast<short>(upper - lower) >> 6);
    };
    return std::clamp(2 * (column(c[0], c[2]) + column(c[1], c[3])), 0, 1023);
}
}

TEST(Luminary, AgreesWithThePlainLoop) {
    const struct { int pattern, depth; float isp_gain; int most_sample, most_gain; } cases[] = {
        {QBP_RGGB, 14, 1, 16384, 1500}, {QBP_GRBG, 12, 3.7f, 600, 4096},
        {QBP_GBRG, 10, 64, 1024, 65536}, {QBP_BGGR, 14, 900, 1100, 2048}};
    const std::vector<uint8_t> lut = gray_table(luminance_white);
    for (const auto& c : cases) {
        // Both inputs are larger than the 16 x 48 samples the output needs and differ in width, so
        // each must be read with its own row step.
        cv::Mat1w raw(22, 52), gain(24, 50);
        cv::RNG random(1);
        random.fill(raw, cv::RNG::UNIFORM, 0, c.most_sample);
        random.fill(gain, cv::RNG::UNIFORM, 0, c.most_gain);
        _tag_RAWImage frame = raw_over(raw, c.pattern, c.depth);
        frame.ispGain = c.isp_gain;
        // A level of its own for each channel shows a mix-up of sites.
        for (int channel = 0; channel < 4; ++channel) frame.blackLevel[channel] = (1 << (c.depth - 4)) + 3 * channel;

        cv::Mat1s linear(8, 24);
        cv::Mat1b gray(linear.size());
        cv::Mat4s four(linear.size());
        calcLuminary(raw, linear, gray, four, gain, SampleCorrection(frame), lut);
        for (int y = 0; y < four.rows; ++y)
            for (int x = 0; x < four.cols; ++x) {
                for (int site = 0; site < 4; ++site) {
                    const cv::Point at(2 * x + column_of(site), 2 * y + row_of(site));
                    ASSERT_EQ(four(y, x)[site], plain_correction(frame, site, raw(at), gain(at))) << c.isp_gain << at;
                }
                ASSERT_EQ(linear(y, x), plain_luminance(four(y, x))) << c.isp_gain;
                ASSERT_EQ(gray(y, x), lut[size_t(linear(y, x))]);
            }
    }
}

TEST(Luminary, GrayFollowsTheGammaCurve) {
    const std::vector<uint8_t> lut = gray_table(luminance_white);
    // Luminance is cut to 1023, so that is the last index the table needs.
    const std::pair<size_t, int> entries[] = {{0, 0}, {1, 1}, {10, 11}, {18, 20}, {19, 21}, {100, 73}, {512, 180},
                                              {1023, 255}};
    for (const auto& [luminance, gray] : entries) EXPECT_EQ(lut.at(luminance), gray) << luminance;
}
