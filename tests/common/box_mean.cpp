/*
 * Compares the box means with OpenCV's filters using repeated edges. The first kind works in place
 * and cuts its means off, so the test repeats its fixed-point division exactly. The rounded kind
 * may differ by 1, but must leave white untouched.
 */
#include "common/box_mean.h"

#include <gtest/gtest.h>

#include <vector>

#include <opencv2/imgproc.hpp>

namespace {
int mean_in_place(cv::Mat1b& plane, int k) {
    std::vector<uint32_t> scratch(box_scratch(plane.cols, k / 2));
    return box_mean_u8(plane, plane, scratch.data(), k);
}
}

TEST(BoxMean, AgreesWithThePlainSumAlsoInPlace) {
    // The window is what remains of k on a narrow plane: 8 columns cut 9 down to 7, and 9 columns
    // cut 25 down to 9.
    const struct { cv::Size size; int k, window; } cases[] = {
        {{4, 4}, 3, 3}, {{37, 9}, 3, 3}, {{64, 31}, 7, 7}, {{8, 12}, 9, 7}, {{9, 5}, 25, 9}};
    for (const auto& c : cases) {
        cv::Mat1b plane(c.size);
        cv::randu(plane, 0, 256);
        cv::Mat1i sums;
        cv::boxFilter(plane, sums, CV_32S, {c.window, c.window}, {-1, -1}, false, cv::BORDER_REPLICATE);
        EXPECT_EQ(mean_in_place(plane, c.k), 0);
        const double reciprocal = std::floor(8388608.0 / (c.window * c.window));
        for (int y = 0; y < plane.rows; ++y)
            for (int x = 0; x < plane.cols; ++x)
                ASSERT_EQ(plane(y, x), int(sums(y, x) * reciprocal / 8388608)) << c.size << ' ' << c.k;
    }
}

TEST(BoxMean, RefusesWhatItCannotAverage) {
    cv::Mat1b plane(4, 4, uint8_t(200)), low(3, 8, uint8_t(200));
    // An even size, a size of 1 and a plane of three rows give -2, a missing source -1.
    EXPECT_EQ(mean_in_place(plane, 4), -2);
    EXPECT_EQ(mean_in_place(plane, 1), -2);
    EXPECT_EQ(mean_in_place(low, 3), -2);
    uint32_t scratch[64];
    EXPECT_EQ(box_mean_u8(In8(), Out8(plane), scratch, 3), -1);
    EXPECT_EQ(plane(3, 3), 200);
    EXPECT_EQ(mean_in_place(plane, 3), 0);
    // The reciprocal of 9 is cut down to 932067 / 2^23, so 1800 comes out just under 200 and loses
    // a level.
    EXPECT_EQ(plane(3, 3), 199);
}

TEST(BoxMean, TheRoundedOneKeepsAConstantPlane) {
    for (const int radius : {0, 4, 5}) {
        // White is smaller than the window at radius 4 and 5, so most taps repeat an edge.
        cv::Mat1b plane(7, 23), white(3, 2, uint8_t(255)), expected;
        cv::randu(plane, 0, 256);
        cv::blur(plane, expected, {2 * radius + 1, 2 * radius + 1}, {-1, -1}, cv::BORDER_REPLICATE);
        QHDRP_BoxMeanU8(nullptr, plane, radius);
        QHDRP_BoxMeanU8(nullptr, white, radius);
        EXPECT_LE(cv::norm(plane, expected, cv::NORM_INF), radius ? 1 : 0);
        EXPECT_EQ(cv::countNonZero(white != 255), 0) << radius;
    }
}
