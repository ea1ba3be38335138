/*
 * Checks the rectangle of a warped frame for which the source has pixels. Random transforms test
 * the property itself, by mapping the rectangle's corners back into the source, and a table pins
 * exact edges for simple ones. The last test compares the burst merge's variant, which treats pure
 * shifts differently.
 */
#include <gtest/gtest.h>

#include <random>

#include "OpticalFlow/ransac.h"
#include "OpticalFlow/valid_rect.h"

namespace {
std::vector<int> edges(const __tag_rect& r) { return {r.left, r.top, r.right, r.bottom}; }
}

TEST(ValidRect, EveryCornerHasAPlaceInTheSource) {
    std::mt19937 random(17);
    // Draws from -most to most, both ends included.
    const auto part = [&](double most) { return most * (double(random() % 20001) / 10000 - 1); };
    for (const cv::Size size : {cv::Size(1000, 750), cv::Size(4000, 3000), cv::Size(333, 517)})
        for (int i = 0; i < 150;) {
            const Homography h = {.A = {1 + part(0.02), part(0.03), part(0.03), 1 + part(0.02)},
                                  .t = {part(40), part(40)},
                                  .p = {part(0.01) / size.width, part(0.01) / size.height}};
            // Rejected draws do not advance i, so each size gets its full 150 plausible
            // transforms.
            if (!checkPerspectivePlausible(size, h)) continue;
            ++i;
            const __tag_rect r = calcWarpValidRect(size, size, h);
            ASSERT_TRUE(r.left < r.right && r.top < r.bottom);
            EXPECT_GT((r.right - r.left) * (r.bottom - r.top), size.area() / 2);
            // right and bottom lie one past the last pixel, so the corners to map are at right - 1
            // and bottom - 1.
            for (const int x : {r.left, r.right - 1})
                for (const int y : {r.top, r.bottom - 1}) {
                    const cv::Point2d place = h(cv::Point2d(x, y));
                    EXPECT_GE(std::min(place.x, place.y), -0.2) << size << x << ' ' << y;
                    EXPECT_LE(place.x, size.width - 1 + 0.2) << size << x << ' ' << y;
                    EXPECT_LE(place.y, size.height - 1 + 0.2) << size << x << ' ' << y;
                }
        }
}

TEST(ValidRect, EdgesOfSimpleTransforms) {
    const Homography mirrored = {.A = {-1, 0, 0, 1}};
    const __tag_rect none = {0, 10, 4000, 10};
    const struct {
        const char* what;
        cv::Size size;
        Homography transform;
        const __tag_rect* region;
        // A shift of 10 to the right takes 10 columns off the identity's 3999 and gives 3989. With
        // no usable area, as for the mirrored frame or the empty region, the whole frame is
        // expected instead of an empty rectangle.
        std::vector<int> rect;
    } cases[] = {
        {"identity", {4000, 3000}, {}, nullptr, {0, 0, 3999, 2999}},
        {"last block of 5 columns", {3845, 3000}, {}, nullptr, {0, 0, 3843, 2999}},
        {"one block", {19, 19}, {}, nullptr, {0, 0, 18, 18}},
        {"to the right", {4000, 3000}, {.t = {10, 0}}, nullptr, {0, 0, 3989, 2999}},
        {"to the left and up", {4000, 3000}, {.t = {-10, -300}}, nullptr, {10, 300, 3999, 3000}},
        {"mirrored", {4000, 3000}, mirrored, nullptr, {0, 0, 4000, 3000}},
        {"empty region", {4000, 3000}, {.t = {10, 0}}, &none, {0, 0, 4000, 3000}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(edges(calcWarpValidRect(c.size, c.size, c.transform, c.region)), c.rect) << c.what;
}

TEST(ValidRect, TheBurstMergeKeepsAShiftedFrameWhole) {
    const cv::Size size(500, 376);
    EXPECT_EQ(edges(QHDRP_WarpValidRect(size, size, {.t = {3.2, -1.7}})), (std::vector{0, 0, 500, 376}));
    const __tag_rect region = {0, 100, 400, 376};
    // With a region the shift counts, rounded to (3, -2): left 0 + 3, top 100 - 2, right 400 + 3,
    // bottom 376 - 2.
    EXPECT_EQ(edges(QHDRP_WarpValidRect(size, size, {.t = {3.2, -1.7}}, &region)), (std::vector{3, 98, 403, 374}));
    // The terms off the diagonal make this more than a shift, so both functions must agree.
    const Homography turned = {.A = {1, -0.01, 0.01, 1}};
    EXPECT_EQ(edges(QHDRP_WarpValidRect(size, size, turned)), edges(calcWarpValidRect(size, size, turned)));
}
