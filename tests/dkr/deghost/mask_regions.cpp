/*
 * Tests the clean-up steps that work on labelled masks: removing small regions, growing regions by
 * those of another mask that they meet, and filling holes. Sizes are chosen right at the limits,
 * so that each test shows on which side an equal value falls.
 */
#include <gtest/gtest.h>

#include "dkr/deghost/mask_regions.h"

TEST(MaskRegions, OnlySoManyAreFollowed) {
    cv::Mat1b dots = cv::Mat1b::zeros(40, 60);
    for (int y = 0; y < 40; y += 2)
        for (int x = 0; x < 60; x += 2) dots(y, x) = 255;
    const _tag_RegionLabels found = region_label(dots, 8);
    EXPECT_EQ(found.regions.size(), 255u);
    // Erases just the regions that were followed, 255 dots of 1 px. At 30 dots a row that is 8
    // rows and 15 dots, so rows 0 to 15 are empty and 600 - 255 dots remain.
    region_remove_small(found, dots, 2);
    EXPECT_EQ(cv::countNonZero(dots), 600 - 255);
    EXPECT_EQ(cv::countNonZero(dots.rowRange(0, 16)), 0);
}

TEST(MaskRegions, GrowByWhatTheyMeet) {
    cv::Mat1b mask = cv::Mat1b::zeros(40, 80), other = mask.clone();
    mask(cv::Rect(5, 30, 8, 8)).setTo(255);      // 64 px
    mask(cv::Rect(50, 5, 7, 9)).setTo(255);      // 63 px
    other(cv::Rect(10, 20, 10, 20)).setTo(255);
    other(cv::Rect(55, 10, 10, 10)).setTo(255);
    other(cv::Rect(30, 5, 5, 5)).setTo(255);     // meets nothing
    const _tag_RegionLabels regions = region_label(mask, 8), others = region_label(other, 8);
    // Starts from a fresh copy of the mask each time, so the calls do not build on one another.
    const auto grown = [&](int least_area) {
        cv::Mat1b result = mask.clone();
        region_grow_overlap(regions, result, others, least_area);
        return result;
    };
    // Indices are (row, column). The other region ends at column 19 and is taken over with 2 px
    // around it, to column 21. An area of exactly 64 is enough, 63 is not.
    EXPECT_EQ(grown(64)(25, 21), 255);           // 2 px beyond
    EXPECT_EQ(grown(64)(25, 22), 0);
    EXPECT_EQ(grown(64)(38, 15), 255);
    EXPECT_EQ(grown(64)(39, 15), 0);             // the last row
    EXPECT_EQ(grown(64)(15, 60), 0);
    EXPECT_EQ(grown(0)(15, 60), 255);
    EXPECT_EQ(grown(0)(7, 32), 0);
}

TEST(MaskRegions, HolesAreFilledUpToASize) {
    cv::Mat1b mask(40, 60, uint8_t(255));
    // Two holes of 5 * 4 = 20 px, one of them in the corner of the image, and one of 7 * 3 = 21. A
    // hole of just the given size is still filled, so only the 21 px remain.
    for (const cv::Rect hole : {cv::Rect(10, 10, 5, 4), cv::Rect(55, 0, 5, 4), cv::Rect(30, 10, 7, 3)})
        mask(hole).setTo(0);
    region_fill_holes(mask, 20);
    EXPECT_EQ(cv::countNonZero(mask), 40 * 60 - 21);
}
