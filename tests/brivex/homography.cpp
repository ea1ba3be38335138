/*
 * Checks how frames of a burst are aligned as a whole: finding corners, describing them, fitting a
 * homography to pairs of points and using it to place blocks. The tests of whole bursts run the
 * brivex_ steps in their fixed order, prepare, luminary, homography, match and weight, on one work
 * object that carries the planes, homographies and grids from step to step. The others feed single
 * functions with made-up points or images whose answer is known.
 */
#include <gtest/gtest.h>

#include "brivex/corners.h"
#include "brivex/ransac.h"
#include "common/descriptor_pairs.h"
#include "shots.h"

namespace {
// Where a place of the reference's half-size planes lies in those of frame i.
cv::Point2d half_size(const Shots& shots, int i, cv::Point2d at) {
    // The motion is in pixels of the full frame, so the place is doubled before and halved after:
    // a shift of (-6, 4) comes out as (-3, 2).
    const cv::Vec2d moved = shots.motion(i) * cv::Vec3d(2 * at.x, 2 * at.y, 1);
    return {moved[0] / 2, moved[1] / 2};
}

cv::Point2d apply(const cv::Matx33d& h, cv::Point2d at) {
    const cv::Vec3d v = h * cv::Vec3d(at.x, at.y, 1);
    return {v[0] / v[2], v[1] / v[2]};
}

// The small numbers in the last row make the divisor in apply() differ from 1: at (400, 0) it is
// 1.008.
const cv::Matx33d tilted(1.02, 0.03, -7, -0.02, 0.97, 11, 2e-5, -1e-5, 1);

std::vector<cv::Point2f> scattered(size_t count) {
    std::vector<cv::Point2f> points;
    // Spread out but the same on each run: (0, 0), (137, 71), (274, 142), (11, 213). As 137 and
    // 400 share no factor, the first 400 points have different x.
    for (size_t i = 0; i < count; ++i) points.emplace_back(float(i * 137 % 400), float(i * 71 % 300));
    return points;
}

std::vector<cv::Point2f> moved(const std::vector<cv::Point2f>& points) {
    std::vector<cv::Point2f> out;
    for (const cv::Point2f& p : points) out.push_back(apply(tilted, p));
    return out;
}
}

TEST(Transforms, FollowAHandHeldBurst) {
    const Shots shots({.step = {-6, 4}, .turn = 0.3});
    qm_brivex_work work = shots.work();
    brivex_prepare(work);
    brivex_luminary(work);
    brivex_homography(work);
    for (int i = 1; i < 5; ++i) {
        ASSERT_EQ(work.homography[size_t(i)](2, 2), 1);
        for (const cv::Point2d corner : {cv::Point2d(20, 20), {620, 20}, {20, 500}, {620, 500}})
            EXPECT_LT(cv::norm(apply(work.homography[size_t(i)], corner) - half_size(shots, i, corner)), 1)
                << i << corner;
    }
}

// Where there is more noise than light, blocks match anywhere. The frame as a whole still tells where they are.
TEST(Transforms, PlaceDarkBlocks) {
    const Shots shots({.step = {-6, 4}, .gain = 64, .light = 0.003f});
    double placed[2];
    for (const int transformed : {0, 1}) {
        qm_brivex_work work = shots.work();
        // Both rounds use the same shots, so the steps work on copies of the frames and the second
        // round starts like the first.
        for (cv::Mat& frame : work.input) frame = frame.clone();
        brivex_prepare(work);
        brivex_luminary(work);
        brivex_homography(work);
        // A last element of -1 marks a frame without a homography, so here blocks of frame 4 have
        // to be found by matching alone.
        if (!transformed) work.homography[4](2, 2) = -1;
        brivex_match(work);
        brivex_weight(work);
        const cv::Mat &places = work.matchgrid[0], &found = work.matchgrid[4];
        int right = 0, inside = 0;
        // Frame 4 has moved by 4 · (-6, 4), which is (-12, 8) in half-size planes. One sample off
        // in both directions is 1.41 and still counts; two samples off don't.
        for (int r = 4; r < places.rows - 4; ++r)
            for (int c = 4; c < places.cols - 4; ++c, ++inside)
                right += cv::norm(found.at<cv::Point>(r, c) - places.at<cv::Point>(r, c) - cv::Point(-12, 8)) < 1.5;
        placed[transformed] = double(right) / inside;
    }
    EXPECT_LT(placed[0], 0.5);
    EXPECT_GT(placed[1], 0.9);
}

TEST(Transforms, AFlatSceneHasNone) {
    Shots shots({.count = 2, .size = {400, 300}});
    for (cv::Mat1w& frame : shots.frames) frame.setTo(3000);
    qm_brivex_work work = shots.work();
    brivex_prepare(work);
    brivex_luminary(work);
    brivex_homography(work);
    EXPECT_EQ(work.homography[1](2, 2), -1);
}

TEST(Ransac, FindsWhatMostPairsAgreeOn) {
    const RansacParams params = {30, 2.5f, 0.995f};
    cv::Matx33d model, again;
    std::vector<uint8_t> mask, mask_again;
    for (const size_t count : {4u, 12u, 60u}) {
        const std::vector<cv::Point2f> from = scattered(count);
        std::vector<cv::Point2f> to = moved(from);
        std::vector<uint8_t> expected(count, 1);
        // Every ninth pair from the sixth on is moved by 36 pixels: none of 4, one of 12 and seven
        // of 60. The mask has to leave out exactly these.
        for (size_t i = 5; i < count; i += 9) {
            to[i] += cv::Point2f(30, -20);
            expected[i] = 0;
        }
        ASSERT_TRUE(brivex_ransac_homography(params, from, to, model, mask)) << count;
        EXPECT_EQ(mask, expected) << count;
        for (const cv::Point2f& p : from) EXPECT_LT(cv::norm(apply(model, p) - apply(tilted, p)), 0.01) << count;
        // The same input must give the same model, so the choice of samples may not depend on
        // earlier calls.
        brivex_ransac_homography(params, from, to, again, mask_again);
        EXPECT_EQ(model, again);
    }
    const std::vector<cv::Point2f> line = {{1, 1}, {2, 2},   {3, 3},   {5, 5},  {8, 8},
                                           {9, 9}, {12, 12}, {20, 20}, {21, 21}};
    EXPECT_FALSE(brivex_ransac_homography(params, line, line, model, mask));
    EXPECT_FALSE(brivex_ransac_homography(params, scattered(3), scattered(3), model, mask));
    EXPECT_FALSE(brivex_ransac_homography({0, 2.5f, 0.995f}, scattered(9), scattered(9), model, mask));
}

TEST(Ransac, SamplesMustNotBeMirrored) {
    const std::vector<cv::Point2f> square = {{0, 0}, {9, 0}, {9, 9}, {0, 9}};
    const std::vector<cv::Point2f> mirrored = {{0, 0}, {0, 9}, {9, 9}, {9, 0}};
    // The last two corners are swapped. Of the four triangles among the points two keep their
    // sense of rotation and two reverse it, which no view of a plane does.
    const std::vector<cv::Point2f> crossed = {{0, 0}, {9, 0}, {0, 9}, {9, 9}};
    EXPECT_TRUE(brivex_check_subset(square, square));
    EXPECT_TRUE(brivex_check_subset(square, mirrored));   // all of it: seen from behind
    EXPECT_FALSE(brivex_check_subset(square, crossed));
}

TEST(Corners, AreSpreadAndFoundWhereTheyAre) {
    cv::Mat1b image(200, 300, uint8_t(40));
    for (const cv::Point at : {cv::Point(50, 60), {200, 60}, {120, 150}}) image(cv::Rect(at.x, at.y, 30, 30)) = 200;
    const std::vector<cv::Point2f> corners = brivex_harris_corners(image);
    // A square from 50 to 79 has its corners between pixels, at 49.5 and 79.5. The nearest whole
    // pixel is 0.71 away, so the limit of 0.6 asks for places finer than a pixel.
    for (const cv::Point2f expected : {cv::Point2f(49.5f, 59.5f), {79.5f, 59.5f}, {229.5f, 89.5f}, {119.5f, 179.5f}})
        EXPECT_TRUE(std::ranges::any_of(corners, [&](cv::Point2f p) { return cv::norm(p - expected) < 0.6; }))
            << expected;

    // An even image still yields points, starting 4 pixels from the lower right corner and going
    // left.
    const std::vector<cv::Point2f> anywhere = brivex_harris_corners(cv::Mat1b(748, 996, uint8_t(40)));
    EXPECT_EQ(anywhere.size(), 97u);
    EXPECT_EQ(anywhere[0], cv::Point2f(992, 744));
    EXPECT_EQ(anywhere[1], cv::Point2f(930, 744));   // a cell of 62 px further
}

TEST(Corners, DescriptorsCompareRowsFirst) {
    cv::Mat1b ramp(60, 80);
    // Brightness grows with the row alone, up to 4 · 59 = 236, so a bit tells just which of its
    // two samples lies higher up. That shows a and c to be rows.
    for (int y = 0; y < ramp.rows; ++y) ramp.row(y) = 4 * y;
    const std::vector<Descriptor> found =
        brivex_brief_descriptors(ramp, {{40, 30}, {-0.6f, 30}, {-1.6f, 30}, {40, 59.6f}});
    for (size_t i = 0; i < 256; ++i) EXPECT_EQ(found[0][i], descriptor_pairs[i].a < descriptor_pairs[i].c) << i;
    // A place slightly outside, at -0.6, still gets a descriptor, equal to the first because
    // columns don't matter here. At -1.6 and at row 59.6 of 60 it stays empty.
    EXPECT_EQ(found[0], found[1]);
    EXPECT_TRUE(found[2].none());
    EXPECT_TRUE(found[3].none());
}
