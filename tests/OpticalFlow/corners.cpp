/*
 * Checks the corner detector on drawn squares, whose corners and relative strengths are known
 * beforehand, and the approximate root in its corner measure against an exact one. Squares runs
 * the gradients and the detection in the order they depend on.
 */
#include <gtest/gtest.h>

#include "OpticalFlow/corners.h"
#include "OpticalFlow/tracker.h"

namespace {
// Squares on black, each with its own contrast.
struct Squares {
    cv::Mat1b image = cv::Mat1b::zeros(200, 300);
    // Sized from `image`, which therefore has to be declared first.
    cv::Mat1b gradient_x{image.size()}, gradient_y{image.size()};

    std::vector<cv::Point> corners(const CornerGrid& grid) {
        calcGradientImages(image, cv::Mat(gradient_x), cv::Mat(gradient_y));
        return detectHarrisFeatures(nullptr, cv::Mat(gradient_x), cv::Mat(gradient_y), grid);
    }
};
}

TEST(Corners, StrongestFirstAndApart) {
    Squares squares;
    for (int i = 0; i < 5; ++i) squares.image(cv::Rect(30 + 50 * i, 60, 20, 20)).setTo(100 + 30 * i);
    const auto near = [](cv::Point a, cv::Point b) { return std::abs(a.x - b.x) <= 2 && std::abs(a.y - b.y) <= 2; };

    CornerGrid grid = {.area = {10, 10, 280, 180}, .columns = 1, .rows = 1,
                       .pointsPerCell = 50, .maxPoints = 128, .distance = 10};
    std::vector<cv::Point> found = squares.corners(grid);
    // Five squares with four corners each. Neighbouring corners are at least 20 px apart, so the
    // distance of 10 costs none.
    ASSERT_EQ(found.size(), 20u);
    EXPECT_TRUE(near(found[0], {230, 60}));      // the first in reading order of four that are equally strong
    for (size_t i = 0; i < found.size(); ++i)
        for (size_t j = 0; j < i; ++j) EXPECT_GE(cv::norm(found[i] - found[j]), grid.distance);

    // Columns are now 70 px wide and the brightest square, at x = 230, lies in the last.
    grid.columns = 4;                            // left to right, so a full list has to give up weaker ones
    grid.maxPoints = 4;
    found = squares.corners(grid);
    ASSERT_EQ(found.size(), 4u);
    for (const cv::Point corner : found) EXPECT_GT(corner.x, 225);

    grid.area = {10, 10, 0, 180};
    EXPECT_TRUE(squares.corners(grid).empty());
}

TEST(Corners, RootIsCloseEnough) {
    for (const int xx : {0, 153, 400, 5000, 140000})
        for (const int yy : {0, 153, 300, 90000})
            for (const int xy : {0, -100, 2000, 70000}) {
                // Twice the smaller eigenvalue of the matrix (xx, xy; xy, yy), cut at 0. For 400,
                // -100 and 300 the root is 223.6 and the result 476.4, give or take 6.6.
                const double root = std::hypot(xx - yy, 2.0 * xy), exact = std::max(xx + yy - root, 0.0);
                EXPECT_NEAR(weaker_direction(xx, xy, yy), exact, 0.025 * root + 1) << xx << ' ' << xy << ' ' << yy;
            }
}
