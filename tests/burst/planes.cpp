/*
 * Checks padding and upscaling of single planes on inputs small or regular enough that each
 * expected sample follows from OpenCV or from plain arithmetic.
 */
#include "burst/planes.h"

#include <gtest/gtest.h>

#include "support/rows.h"

TEST(Planes, PaddingRepeatsTheBorder) {
    const cv::Mat1w in = (cv::Mat1w(2, 2) << 1, 2, 3, 4);
    cv::Mat1w out(6, 6), expected;
    EXPECT_EQ(QHDRP_PadPlane(in, out), 0);
    // One row and column go before the source and three after it, so the first row reads 1 1 2 2 2
    // 2.
    cv::copyMakeBorder(in, expected, 1, 3, 1, 3, cv::BORDER_REPLICATE);
    EXPECT_EQ(cv::norm(out, expected, cv::NORM_INF), 0);
}

// A ramp stays one: sample x of the larger plane lies at (x + half a step) / step of the source.
TEST(Planes, UpscalingKeepsARampWherePositionsSay) {
    const ShuffledRows shuffled;
    for (const int shift : {0, 1, 2, 3}) {
        cv::Mat1s in(12, 14), out((12 - 2) << shift, (14 - 2) << shift);
        for (int y = 0; y < in.rows; ++y)
            for (int x = 0; x < in.cols; ++x) in(y, x) = int16_t(64 * x - 128 * y);
        // The slopes 64 and 128 are multiples of the largest step, 8, so the expected values need
        // no rounding. At shift 2 the first sample lies half a step in: (64 * 2 - 128 * 2) / 4 =
        // -32.
        QHDRP_UpscalePlane(out, in, nullptr, shift);
        const int half = shift ? 1 << (shift - 1) : 0, whole = shift ? (in.cols << shift) - (1 << shift) : out.cols;
        for (int y = 0; y < out.rows; ++y)
            for (int x = 0; x < std::min(whole, out.cols); ++x)
                ASSERT_EQ(out(y, x), (64 * (x + half) - 128 * (y + half)) / (1 << shift))
                    << shift << ' ' << x << ' ' << y;
    }
}

TEST(Planes, GrayMapsGrowInsideTheirRectangleAlone) {
    int8_t map[] = {-40, 40, 0, 80}, out[16] = {};
    KVIMOFFSCREEN small = {1793, 2, 2, {reinterpret_cast<uint8_t*>(map)}, {2}};
    KVIMOFFSCREEN large = {1793, 4, 4, {reinterpret_cast<uint8_t*>(out)}, {4}};
    const __tag_rect lower = {0, 2, 4, 4};
    small.u32PixelArrayFormat = 1281;
    EXPECT_EQ(QHDRP_UpscaleGrayImage( &small, &large, &lower, 1), 0);
    EXPECT_EQ(out[8], 0);
    small.u32PixelArrayFormat = 1793;
    EXPECT_EQ(QHDRP_UpscaleGrayImage( &small, &large, &lower, 1), 0);
    // Only rows 2 and 3 may change. They fit the upper source row: halfway between -40 and 40 is
    // 0, then 40 repeats to the edge.
    const int8_t expected[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 40, 40, 40, 0, 40, 40, 40};
    for (int i = 0; i < 16; ++i) EXPECT_EQ(out[i], expected[i]) << i;
}
