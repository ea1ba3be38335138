/*
 * Compares region_label, which finds connected pixels of one value, with OpenCV's
 * connectedComponentsWithStats on random drawings, and then tests its capacity and the filter for
 * its result on drawings that can be worked out by hand. The label image and the list of regions
 * are checked against each other throughout, since a caller may use either.
 */
#include <gtest/gtest.h>

#include <map>

#include <opencv2/imgproc.hpp>

#include "common/region_label.h"

TEST(RegionLabel, FindsTheRegionsOfOpenCVInAWindow) {
    constexpr uint8_t foreground = 7;
    cv::RNG random(4);
    const auto below = [&](int limit) { return random.uniform(0, limit); };
    for (int i = 0; i < 40; ++i) {
        cv::Mat1b image = cv::Mat1b::zeros(60, 83);
        // Every sixth ellipse is drawn in 255, which is not the foreground here, so it cuts
        // through what was drawn before it.
        for (int k = 0; k < 30; ++k)
            cv::ellipse(image, {below(83), below(60)}, {below(15), below(12)}, below(180), 0, 300,
                        k % 6 ? foreground : 255, below(3) + 1);
        // A view into a wider image: its rows are 77 px long but 83 bytes apart, so code that
        // ignores the step fails.
        const cv::Mat1b window = image(cv::Rect(3, 2, 77, 55));
        for (const int connectivity : {4, 8}) {
            cv::Mat1i expected, stats;
            cv::Mat centres;
            cv::connectedComponentsWithStats(window == foreground, expected, stats, centres, connectivity, CV_32S);
            const _tag_RegionLabels found = region_label(window, connectivity, foreground);
            // Row 0 of stats is the background, which has no entry among the regions.
            ASSERT_EQ(int(found.regions.size()), stats.rows - 1);
            std::map<int, int> same = {{0, 0}};             // the numbers may differ
            // The first pixel of an expected label settles which found label stands for it, and
            // later pixels must agree. Two regions merged into one would pass here, but not the
            // count above or the areas below.
            for (int y = 0; y < window.rows; ++y)
                for (int x = 0; x < window.cols; ++x)
                    ASSERT_EQ(same.try_emplace(expected(y, x), found.labels(y, x)).first->second, found.labels(y, x));
            for (int number = 1; number < stats.rows; ++number) {
                const int* const of = stats[number];
                const _tag_RegionInfo& region = found.region(same[number]);
                EXPECT_EQ(region.label(), same[number]);
                EXPECT_EQ(region.area, of[cv::CC_STAT_AREA]);
                EXPECT_EQ(region.box(), cv::Rect(of[cv::CC_STAT_LEFT], of[cv::CC_STAT_TOP], of[cv::CC_STAT_WIDTH],
                                                 of[cv::CC_STAT_HEIGHT]));
            }
        }
    }
}

TEST(RegionLabel, FollowsAsManyAsItsCapacityAllows) {
    cv::Mat1b dots = cv::Mat1b::zeros(40, 60);              // 20 rows of 30
    for (int y = 0; y < 40; y += 2)
        for (int x = 0; x < 60; x += 2) dots(y, x) = 255;
    // Label 0 uses up one place, so a capacity of 4 leaves 3 regions. Dots beyond the capacity
    // keep label 0.
    for (const auto& [capacity, count] : {std::pair(1, 0), {4, 3}, {256, 255}, {1000, 600}}) {
        const _tag_RegionLabels found = region_label(dots, 8, 255, capacity);
        ASSERT_EQ(int(found.regions.size()), count);
        EXPECT_EQ(cv::countNonZero(found.labels), count);
        // Regions are numbered from right to left, then downwards: index 31 lies at x = 58 - 1 * 2
        // = 56, y = 1 * 2 = 2.
        for (const _tag_RegionInfo& dot : found.regions)
            ASSERT_EQ(dot.box(), cv::Rect(58 - dot.index % 30 * 2, dot.index / 30 * 2, 1, 1));
    }
}

TEST(RegionLabel, TheFilterKeepsWhatLiesWithinEveryLimit) {
    // Areas of 12 and 40 and a side of 8 are still kept, but a side equal to minSide is not: 2 x 8
    // px goes although its area of 16 would do.
    const struct { cv::Rect box; bool kept; } cases[] = {
        {{0, 0, 3, 3}, false}, {{0, 5, 3, 4}, true},     // the least area
        {{0, 11, 2, 8}, false}, {{0, 21, 8, 2}, false},  // too thin
        {{0, 25, 9, 3}, false}, {{0, 30, 8, 5}, true},   // the longest side, the largest area
        {{0, 37, 7, 6}, false}, {{0, 45, 3, 8}, true}};
    cv::Mat1b mask = cv::Mat1b::zeros(60, 10);
    for (const auto& c : cases) mask(c.box) = 255;
    _tag_RegionLabels found = region_label(mask, 4);
    QHDRP_FilterRegions(found, {.minArea = 12, .maxArea = 40, .minSide = 2, .maxSide = 8});
    ASSERT_EQ(found.regions.size(), 3u);
    // The filter closes the gaps in the numbering: the three kept boxes become 1, 2 and 3 in this
    // order, and the pixels of dropped ones become 0.
    for (int kept = 0; const auto& c : cases) {
        const int label = c.kept ? ++kept : 0;
        EXPECT_EQ(cv::countNonZero(found.labels(c.box) != label), 0) << c.box;
        EXPECT_TRUE(!label || (found.region(label).box() == c.box && found.region(label).label() == label)) << c.box;
    }
}
