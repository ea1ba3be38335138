/*
 * Tests the fusion of one extra frame, the last of a burst, onto the reference. Most cases take
 * the same synthetic scene as the base, alter a copy of it and hand that to `added_by`, which runs
 * the merge and returns the signed change of each plane. The checks are then about where the
 * change may appear, how large it may be and which sign it has.
 */
#include <gtest/gtest.h>

#include "../merge.h"
#include "../yuv_image.h"

namespace {
const cv::Size size(516, 388);   // no multiple of the blocks

// From shadows on the left to highlights on the right, with some texture in all three planes.
Yuv scene() {
    Yuv yuv = flat_yuv(2050, size, 0, 0, 0);
    const Yuv texture = random_yuv(1540, {24, 18});
    for (size_t i = 0; i < 3; ++i) {
        cv::resize(texture[i], yuv[i], yuv[i].size());
        yuv[i] = yuv[i] * 0.06 + (i ? 120 : 20);
    }
    // The cubic ramp keeps the left dark: it adds about 8 at a third of the width, 27 in the
    // middle and 214 in the last column.
    for (int x = 0; x < size.width; ++x) yuv[0].col(x) += 215 * std::pow(double(x) / size.width, 3);
    return yuv;
}

// By how much the fusion changes each plane of the scene.
std::array<cv::Mat1s, 3> added_by(const Yuv& extra) {
    const Yuv base = scene();
    // The frame in the middle is noise. If the fusion used it, the differences would show it.
    const YuvImage first(2050, base), ignored(2050, random_yuv(2050, size)), last(2050, extra);
    const YuvImage output(2050, flat_yuv(2050, size, 0, 0, 0));
    const KVIMOFFSCREEN frames[] = {first, ignored, last};
    EXPECT_EQ((Merge{.switches = {.extra_frame = true}}(frames, output)), 0);
    cv::Mat vu[2];
    cv::split(output.planes[1].reshape(2), vu);
    // NV21 stores V before U, so the two are swapped back into the order of `base`.
    const cv::Mat fused[] = {output.planes[0], vu[1], vu[0]};
    std::array<cv::Mat1s, 3> added;
    // Signed 16 bits keep the negative differences, which bytes would cut to 0.
    for (size_t i = 0; i < 3; ++i) cv::subtract(fused[i], base[i], added[i], cv::noArray(), CV_16S);
    return added;
}

std::pair<double, double> range_of(const cv::Mat& values) {
    std::pair<double, double> range;
    cv::minMaxLoc(values, &range.first, &range.second);
    return range;
}
}

TEST(ExtraFrame, AnEqualOrDarkerOneReturnsTheBase) {
    for (const int darker : {0, 15}) {
        Yuv extra = scene();
        extra[0] -= darker;
        for (const cv::Mat1s& added : added_by(extra)) EXPECT_EQ(cv::countNonZero(added), 0) << darker;
    }
}

TEST(ExtraFrame, ABrighterOneLiftsTheShadowsAndSparesTheHighlights) {
    Yuv extra = scene();
    extra[0] += 20;
    const cv::Mat1s added = added_by(extra)[0];
    const cv::Mat shadows = added.colRange(0, size.width / 3);
    EXPECT_GE(range_of(shadows).first, 16);
    EXPECT_LE(range_of(shadows).second, 20);
    EXPECT_LE(range_of(added.col(size.width - 1)).second, 2);
    EXPECT_GE(range_of(added).first, 0);           // no specks of either kind
    EXPECT_LE(range_of(added).second, 22);
}

TEST(ExtraFrame, ColoursArriveWithTheirSign) {
    Yuv extra = scene();
    extra[1] -= 3;
    extra[2] += 3;
    const auto [y, u, v] = added_by(extra);
    // The chroma planes are 258 columns wide, so these 129 cover the left half of the scene.
    const cv::Range dark(0, size.width / 4);
    EXPECT_EQ(cv::countNonZero(y), 0);
    EXPECT_NEAR(cv::mean(u.colRange(dark))[0], -2.5, 0.75);
    EXPECT_NEAR(cv::mean(v.colRange(dark))[0], 2.5, 0.75);
    EXPECT_TRUE(range_of(u).first >= -4 && range_of(u).second <= 0);
    EXPECT_TRUE(range_of(v).first >= 0 && range_of(v).second <= 4);
}

// The extra frame equals the base except for the patch, so whatever gets added comes from the
// ghost. The patches lie inside, touch the left edge or cross the whole width.
TEST(ExtraFrame, WhatOnlyItShowsIsLeftOut) {
    const cv::Rect inside(96, 160, 64, 64), coming_in(0, 160, 64, 64), across(0, 160, size.width, 48);
    for (const cv::Rect& ghost : {inside, coming_in, across}) {
        Yuv extra = scene();
        extra[0](ghost) += 80;
        EXPECT_LE(range_of(added_by(extra)[0]).second, 2) << ghost;
    }
}

TEST(ExtraFrame, WantsNv21AndAFrameToFuseOnto) {
    // Status 3 answers a format other than 2050 or a missing switch. Status 2 answers a side below
    // 16, too few frames, or a reference that is itself the last frame.
    const struct { uint32_t format; cv::Size size; size_t count; int reference; bool flag; int status; } cases[] = {
        {2050, {16, 16}, 2, 0, true, 0},  {2050, {18, 46}, 3, 1, true, 0},
        {2050, {16, 16}, 2, 0, false, 3}, {2049, {16, 16}, 2, 0, true, 3}, {1281, {16, 16}, 2, 0, false, 3},
        {2050, {16, 16}, 1, 0, true, 2},  {2050, {16, 16}, 0, 0, true, 2}, {2050, {16, 16}, 2, 1, true, 2},
        {2050, {14, 16}, 2, 0, true, 2},  {2050, {16, 14}, 2, 0, true, 2}};
    for (const auto& c : cases) {
        const YuvImage frame(c.format, random_yuv(c.format, c.size));
        const YuvImage output(c.format, flat_yuv(c.format, c.size, 0, 0, 0));
        Merge merge = {.switches = {.extra_frame = c.flag}, .reference = {c.reference}, .align_to = as_they_lie};
        EXPECT_EQ(merge(std::vector<KVIMOFFSCREEN>(c.count, frame), output), c.status) << &c - cases;
        // Fusing a frame with itself returns it, while a refused call leaves the zeros of the
        // output.
        EXPECT_EQ(same(output.planes[0], frame.planes[0]), c.status == 0) << &c - cases;
    }
}

TEST(ExtraFrame, OfBayerFramesAllButTheLastAreMerged) {
    const auto flat = [](int level) { return cv::Mat1w(32, 32, uint16_t(level)); };
    Merge merge = {.switches = {.extra_frame = true}};
    // 5000 and 5004 average to 5002; with 5020 the result would be higher. The merged image is
    // there although the status is 3.
    EXPECT_TRUE(same(merge({flat(5000), flat(5004), flat(5020)}), flat(5002)));
    EXPECT_EQ(merge.status, 3);
}
