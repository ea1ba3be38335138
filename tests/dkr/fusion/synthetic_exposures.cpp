/*
 * Checks the four exposures and the luminance made from one cell of 2 x 2 samples, on the path for
 * 16-bit samples and on the one for 32-bit ones. Both write into images handed to them. The same
 * light is laid out in all four Bayer patterns and must give the same answer.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "dkr/fusion/synthetic_exposures.h"

// The table gives each place as its code.
TEST(SyntheticExposures, AreTheLuminanceOfACellUnderFourGains) {
    // For 15 bits a code is the luminance times the gain, over 32: 1000 x 32 / 32 = 1000 for the
    // brightest at 5 stops, 1000 / 32 = 31 for the darkest. The second luminance is (2 x (3200 +
    // 150 + 50) + 10 x 3200) / 16 = 2425.
    const struct { int bits; cv::Vec4i cell; Brightening stops; int luminance; cv::Vec4i codes; } cases[] = {
        {15, {1000, 1000, 1000, 1000}, {5, 1}, 1000, {31, 125, 500, 1000}},
        {15, {3200, 101, 200, 50}, {2, 2}, 2425, {75, 75, 75, 303}},                 // it leans towards red
        {15, {65535, 65535, 65535, 65535}, {0, 0}, 32767, {1023, 1023, 1023, 1023}},
        {20, {16000, 16000, 16000, 16000}, {5, 1}, 1000, {62, 250, 1000, 2000}},
        {20, {1 << 20, 0, 0, 1 << 20}, {9, 9}, 57344, {3584, 3584, 3584, 4095}},     // beyond 32 bits on the way
        {20, {-500, -500, -500, -500}, {1e7f, 0}, 0, {0, 0, 0, 0}},
    };
    std::vector<uint16_t> of_20_bits(4096), of_15_bits;
    std::iota(of_20_bits.begin(), of_20_bits.end(), 0);
    for (int i = 0; i < 1024; ++i) of_15_bits.push_back(uint16_t(4 * i));
    for (const auto& [bits, cell, stops, expected, codes] : cases)
        for (const auto pattern : {QBP_RGGB, QBP_GRBG, QBP_GBRG, QBP_BGGR}) {
            cv::Mat1i frame(2, 2);
            for (int site = 0; site < 4; ++site) frame(site) = cell[channel_at(pattern, site)];
            const cv::Mat1w images(5, 1), narrow = frame;
            // Headers on rows of one column, so the results land in images; row 4 takes the
            // luminance.
            const std::vector<cv::Mat> exposures = {images.row(0), images.row(1), images.row(2), images.row(3)};
            if (bits == 15) raw_hdrframes_down2_4(narrow, exposures, images.row(4), pattern, stops, of_15_bits);
            else raw_hdrframes_down2_4_int32(frame, exposures, images.row(4), pattern, stops, of_20_bits, bits);
            EXPECT_EQ(images(4), expected) << cell << pattern;
            EXPECT_EQ(cv::Vec4i(images(0), images(1), images(2), images(3)), codes) << cell << pattern;
        }
}
