/*
 * Tests the masks that mark where two images disagree. Pairs of flat images with one altered patch
 * show which differences and shapes survive, shifted crops of one noise image show the search for
 * a match nearby, and OpenCV's morphology is the measure for growing and shrinking a mask.
 */
#include "burst/extra/ghost_mask.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "../yuv_image.h"
#include "burst/extra/mask_distance.h"

TEST(GhostMask, KeepsWhatIsLargeAndClearlyDifferent) {
    // The copy still holds the patches that the mask drops as too small: 5 x 5 leaves 25 - 4 = 21
    // pixels there and none in the mask, while 6 x 6 leaves 36 - 4 = 32 in both. Luma counts from
    // a difference of 10, chroma from 5.
    const struct { cv::Rect patch; size_t plane; int difference, area, in_copy; } cases[] = {
        {{4, 4, 6, 6}, 0, 0, 0, 0},
        {{4, 4, 5, 5}, 0, 50, 0, 21},    {{4, 4, 6, 6}, 0, 50, 32, 32},      // without its corners
        {{4, 4, 4, 20}, 0, 50, 0, 76},   {{4, 4, 5, 20}, 0, 50, 96, 96},
        {{0, 0, 6, 6}, 0, 50, 32, 32},                                       // the edge is eroded like any other side
        {{4, 4, 6, 6}, 0, -9, 0, 0},     {{4, 4, 6, 6}, 0, -10, 32, 32},
        {{4, 4, 6, 6}, 1, 4, 0, 0},      {{4, 4, 6, 6}, 1, 5, 32, 32},      {{4, 4, 6, 6}, 2, -5, 32, 32}};
    for (const auto& c : cases) {
        const Yuv reference = flat_yuv(1540, {20, 30}, 100, 128, 128), other = flat_yuv(1540, {20, 30}, 100, 128, 128);
        other[c.plane](c.patch) += c.difference;
        const cv::Mat1b mask(30, 20), copy(30, 20);
        QHDRP_GhostMask({reference[0], reference[1], reference[2]}, {other[0], other[1], other[2]}, mask, copy);
        EXPECT_EQ(cv::countNonZero(mask), c.area) << c.patch << ' ' << c.difference;
        EXPECT_EQ(cv::countNonZero(mask(c.patch) == 255), c.area) << c.patch;
        EXPECT_EQ(cv::countNonZero(copy), c.in_copy) << c.patch;
    }
}

TEST(GhostMask, WhatMovedByOnePixelStillMatches) {
    const Yuv scene = random_yuv(1540, {22, 22});
    const auto from = [&](int x, int y) {
        const cv::Rect part(x, y, 20, 20);
        return YuvPlanes{scene[0](part), scene[1](part), scene[2](part)};
    };
    const cv::Mat1b mask(20, 20);
    QHDRP_MatchMask(from(0, 1), from(1, 0), mask, 1);
    // The mask follows the second image, whose pixel (x, y) has its partner at (x + 1, y - 1) in
    // the first. The last column and the top row have none and are left out.
    EXPECT_EQ(cv::countNonZero(mask(cv::Rect(0, 1, 19, 19))), 0);
    QHDRP_MatchMask(from(0, 0), from(2, 0), mask, 1);
    EXPECT_GT(cv::countNonZero(mask), 390);
}

TEST(MaskDistance, AgreesWithStepsOfACross) {
    cv::Mat1b blobs;
    cv::resize(random_yuv(1540, {9, 7})[0], blobs, {61, 43});
    blobs = blobs > 110;
    const cv::Mat cross = cv::getStructuringElement(cv::MORPH_CROSS, {3, 3});
    for (const int steps : {0, 1, 2, 5, 253, 254})
        for (const bool erode : {true, false}) {
            cv::Mat1b mask = blobs.clone(), expected = blobs.clone();
            // 0 and 254 steps must leave the mask as it is. Beyond the border counts as empty, so
            // erosion also eats inwards from the edges of the image.
            if (steps >= 1 && steps <= 253)
                (erode ? cv::erode : cv::dilate)(blobs, expected, cross, {-1, -1}, steps, cv::BORDER_CONSTANT, 0);
            // The functions return how many pixels they changed.
            EXPECT_EQ((erode ? QHDRP_MaskErode : QHDRP_MaskDilate)(mask, steps), cv::countNonZero(expected != blobs));
            EXPECT_EQ(cv::countNonZero(mask != expected), 0) << steps << ' ' << erode;
        }
}
