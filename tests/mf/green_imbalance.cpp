/*
 * Pins how dcraw_GIC evens out the two greens: how far a green moves in each mode, which samples
 * may change, and that ref receives the frame as it was. The matrices passed in share their
 * samples with image, so the results are read from there.
 */
#include "mf/green_imbalance.h"

#include <gtest/gtest.h>

namespace {
bool is_green(int pattern, int y, int x) {
    const Channel c = channel_at(pattern, 2 * (y & 1) + (x & 1));
    return c == channel_gr || c == channel_gb;
}
}

TEST(GreenImbalance, DrawsAGreenTowardsItsNeighbours) {
    // All other samples have one value; the sample in the middle is green in a GRBG frame.
    const struct { int mode, threshold, sample, around, result; } cases[] = {
        {0, 128, 1000, 900, 950},   {0, 128, 1000, 500, 872},    {0, 128, 500, 1000, 628},
        {1, 384, 2000, 1000, 1616}, {1, 384, 2000, 1700, 1700},  {1, 384, 1000, 2000, 1384},
        {0, 128, 20000, 20000, 16383}, {2, 128, 1000, 500, 1000},
    };
    for (const auto& c : cases) {
        cv::Mat1s image(16, 16, short(c.around));
        image(8, 8) = short(c.sample);
        cv::Mat img = image, ref;
        const cv::Mat before = image.clone();
        EXPECT_EQ(dcraw_GIC(img, ref, c.threshold, 14, QBP_GRBG, c.mode), 0);
        EXPECT_EQ(image(8, 8), c.result) << c.mode << ' ' << c.sample << ' ' << c.around;
        EXPECT_EQ(cv::norm(ref, before, cv::NORM_INF), 0);
    }
}

TEST(GreenImbalance, TouchesGreensInsideTheBorderAlone) {
    for (int pattern = 0; pattern < 4; ++pattern)
        for (const int mode : {0, 1}) {
            cv::Mat1s image(14, 17);
            // A green already at its target would not move, so ASSERT_NE below depends on these
            // fixed seeds.
            cv::RNG(uint64_t(2 * pattern + mode + 1)).fill(image, cv::RNG::UNIFORM, 0, 16384);
            const cv::Mat1s before = image.clone();
            cv::Mat img = image, ref;
            const int border = mode ? 5 : 1;
            dcraw_GIC(img, ref, 300, 14, _tag_NOR_BAYER_PATITEMN(pattern), mode);
            for (int y = 0; y < image.rows; ++y)
                for (int x = 0; x < image.cols; ++x) {
                    const bool inside =
                        y >= border && x >= border && y < image.rows - border && x < image.cols - border;
                    if (!inside || !is_green(pattern, y, x))
                        ASSERT_EQ(image(y, x), before(y, x)) << pattern << ' ' << y << ' ' << x;
                    else ASSERT_NE(image(y, x), before(y, x)) << pattern << ' ' << y << ' ' << x;
                }
        }
    // Two columns leave no sample inside either border; the call must still succeed.
    cv::Mat tiny(9, 2, CV_16SC1, cv::Scalar(5)), ref;
    for (const int mode : {0, 1}) EXPECT_EQ(dcraw_GIC(tiny, ref, 1, 14, QBP_RGGB, mode), 0);
}
