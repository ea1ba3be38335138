/*
 * Checks how two functions give removed noise back to a denoised raw frame in place. A percentage
 * says how much of the denoising stays: 100 leaves the frame as it is, 0 brings the noisy one
 * back. The descriptors from raw_over point at the matrices' own pixels, so results are read from
 * the matrix that went in, and later calls in a test start from what earlier ones left.
 */
#include "mf/noise_backfill.h"

#include <gtest/gtest.h>

#include "support/raw_over.h"

namespace {
_tag_RAWImage gained(_tag_RAWImage frame, const float (&white_balance)[3]) {
    std::ranges::copy(white_balance, frame.awbGain);
    return frame;
}

cv::Mat1w random_frame(int seed) {
    cv::Mat1w pixels(14, 38);
    cv::RNG(uint64_t(seed)).fill(pixels, cv::RNG::UNIFORM, 0, 16384);
    return pixels;
}

bool same(const cv::Mat& a, const cv::Mat& b) { return cv::norm(a, b, cv::NORM_INF) == 0; }
}

TEST(NoiseBackfill, GivesNothingOrEverythingBack) {
    const cv::Mat1w noisy = random_frame(1), denoised = random_frame(2);
    cv::Mat1w frame = denoised.clone();
    backfill_raw_nosie(raw_over(noisy, QBP_GRBG), raw_over(frame, QBP_GRBG), 100);
    EXPECT_TRUE(same(frame, denoised));
    // The mask is a quarter of the frame each way, rounded down: 14 x 38 gives 3 x 9.
    backfill_Lumnoise_with_mask(raw_over(noisy, QBP_GRBG), raw_over(frame, QBP_GRBG), 14, 100, 100,
                                cv::Mat1b(3, 9, uchar(255)));
    EXPECT_TRUE(same(frame, denoised));
    backfill_raw_nosie(raw_over(noisy, QBP_GRBG), raw_over(frame, QBP_GRBG), 0);
    EXPECT_TRUE(same(frame, noisy));
    backfill_raw_nosie(raw_over(random_frame(3), 7), raw_over(frame, 7), 0);
    EXPECT_TRUE(same(frame, noisy));   // no such pattern
}

TEST(NoiseBackfill, WeakensEachColourByItsWhiteBalance) {
    for (int pattern = 0; pattern < 4; ++pattern) {
        const cv::Mat1w noisy(6, 10, uint16_t(1800)), frame(6, 10, uint16_t(1000));
        backfill_raw_nosie(gained(raw_over(noisy, pattern), {2, 1, 4}), raw_over(frame, pattern), 50);
        // Half of the difference of 800 is 400, and the gain divides it: 400 / 2 takes R to 1200,
        // 400 / 4 takes B to 1100.
        const int expected[] = {1200, 1400, 1400, 1100};   // R, Gr, Gb, B
        for (int y = 0; y < frame.rows; ++y)
            for (int x = 0; x < frame.cols; ++x)
                ASSERT_EQ(frame(y, x), expected[channel_at(pattern, 2 * (y & 1) + (x & 1))])
                    << pattern << ' ' << y << ' ' << x;
    }
}

TEST(NoiseBackfill, LuminanceIsWhatACellHasInCommon) {
    cv::Mat1w noisy(4, 4, uint16_t(1000)), frame = noisy.clone();
    noisy(0, 0) = noisy(0, 1) = 1008;
    noisy(1, 0) = 992;
    noisy(2, 2) = 0;   // −250 for its cell
    frame(3, 3) = 100;
    noisy(3, 3) = 100;
    backfill_Lumnoise_with_mask(raw_over(noisy, 0), raw_over(frame, 0), 14, 0, 0, {});
    // The differences of this cell are 8, 8, −8 and 0. Their mean of 2 goes to all four samples.
    EXPECT_TRUE(same(frame(cv::Rect(0, 0, 2, 2)), cv::Mat1w(2, 2, uint16_t(1002))));
    EXPECT_EQ(frame(2, 3), 750);
    // 100 − 250 has to stop at 0 and not wrap round in 16 bits.
    EXPECT_EQ(frame(3, 3), 0);

    // Nothing given back to the background, everything to the portrait on the right: 255/256 of it.
    cv::Mat1w grainy(4, 8, uint16_t(3000)), portrait(4, 8, uint16_t(2000));
    cv::Mat1b mask(4, 8, uchar(0));
    mask.colRange(4, 8) = 255;
    backfill_Lumnoise_with_mask(raw_over(grainy, 0), raw_over(portrait, 0), 14, 100, 0, mask);
    EXPECT_EQ(portrait(0, 3), 2000);
    // The sum shifts down to 996, so 2996 and not the full 3000.
    EXPECT_EQ(portrait(0, 4), 2000 + ((512 + 1020 * 1000) >> 10));
}
