/*
 * Runs the whole merge with tone mapping on and looks at how bright known places of a scene come
 * out. Toned shoots a noiseless burst with a single exposure, sets up a matching merge, and
 * measures places relative to black, so that results of different depths can be compared. Most
 * checks compare two runs that differ in one setting, so the burst and the merge stay in place
 * between calls. The last test goes to the limits of frame size and face rectangles.
 */
#include <gtest/gtest.h>

#include "../merge.h"
#include "support/night_burst.h"
#include "support/rows.h"

namespace {
struct Toned {
    NightBurst burst;
    Merge merge;

    explicit Toned(ShootOptions options = {}) {
        options.ev = {0};
        options.noise = false;
        // The burst has to exist first: black() reads its depth, and the white balance gains are
        // copied from its first frame.
        burst = shoot(options);
        merge = {.pattern = options.pattern, .depth = options.depth, .switches = {.tone_mapping = true}};
        std::ranges::fill(merge.params.blackLevel, black());
        std::ranges::copy(burst.info[0].channelGain, merge.params.wbGain);
    }
    cv::Mat1w operator()() {
        const cv::Mat1w out = merge(burst.frames);
        EXPECT_EQ(merge.status, 0);
        return out;
    }
    // At 10 bits this is 64, at 14 bits 1024.
    int black() const { return 1 << (burst.options.depth - 4); }
    // Above black, in the middle of a place; 1 is as much again as black.
    double light(const cv::Mat1w& frame, cv::Rect place) const {
        // Even corners and even sides keep whole Bayer cells, so the four sites weigh equally in
        // the mean. A place at 3 that is 10 wide is measured from 4 over 4 columns.
        const cv::Rect middle((place.x + place.width / 4) & ~1, (place.y + place.height / 4) & ~1, place.width / 4 * 2,
                              place.height / 4 * 2);
        return cv::mean(frame(middle))[0] / black() - 1;
    }
};
}

TEST(ToneBranch, LiftsShadowsAndKeepsBlackAndWhite) {
    Toned toned;
    const ScenePlaces& scene = toned.burst.scene;
    const cv::Mat1w before = toned.burst.frames[0];
    const cv::Rect unlit(400, 600, 40, 40);
    // The matrix shares its samples with the frame in the burst, so this paints the frame itself
    // and must come before the merge reads it.
    before(unlit) = toned.black();
    const cv::Mat1w after = toned();
    EXPECT_TRUE(same(after(unlit), before(unlit)));
    EXPECT_GE(toned.light(after, scene.dark) / toned.light(before, scene.dark), 2.5);
    EXPECT_NEAR(toned.light(after, scene.lamp) / toned.light(before, scene.lamp), 1, 0.03);
    // The patches are listed from dark to bright, and tone mapping may not swap or level any
    // neighbours.
    for (size_t i = 1; i < scene.patches.size(); ++i)
        EXPECT_GT(toned.light(after, scene.patches[i]), toned.light(after, scene.patches[i - 1])) << i;
    EXPECT_EQ(toned.merge.run.toneContrast, 20);

    toned.merge.convMode = 257;
    // The L1 norm over the sample count is the mean change per sample, and the mode alone differs
    // between the runs.
    EXPECT_GT(cv::norm(toned(), after, cv::NORM_L1) / double(after.total()), 20);
}

TEST(ToneBranch, EveryDepthAndPatternComesOutAlike) {
    Toned finest;
    const cv::Mat1w expected = finest();
    for (const auto& [depth, pattern] : {std::pair(10, QBP_GRBG), {12, QBP_GBRG}, {14, QBP_BGGR}}) {
        Toned toned({.pattern = pattern, .depth = depth});
        const cv::Mat1w out = toned();
        EXPECT_EQ(cv::norm(out, cv::NORM_INF), (1 << depth) - 1);
        for (const cv::Rect& patch : toned.burst.scene.patches)
            EXPECT_NEAR(toned.light(out, patch) / finest.light(expected, patch), 1, 0.03) << depth << ' ' << patch;
    }
}

TEST(ToneBranch, TheDepthOfEqualSamplesChangesOnlyTheRounding) {
    Toned narrow({.size = {256, 192}, .depth = 10}), wide({.size = {256, 192}});
    wide.burst.frames[0] = narrow.burst.frames[0] * 16;
    cv::Mat1w rounded = wide();
    // Back from 14 to 10 bits with rounding. The cap is needed because 16383 + 8 over 16 is
    // already 1024.
    for (uint16_t& sample : rounded) sample = uint16_t(std::min((sample + 8) / 16, 1023));
    EXPECT_TRUE(same(narrow(), rounded));
}

TEST(ToneBranch, TheIspGainChoosesTheBrightExposure) {
    const auto toned = [](float isp_gain) {   // staged mode doesn't apply the gain, so nothing else changes
        Merge merge = {.threadMode = QHDRP_staged, .switches = {.tone_mapping = true}};
        merge.params.ispGain = isp_gain;
        return merge({cv::Mat1w(24, 32, uint16_t(1024 + 100))})(12, 16);
    };
    // The result changes in two steps, on reaching 1.2 and on passing 1.8, and gets darker each
    // time; between them the gain makes no difference.
    EXPECT_EQ(toned(1), toned(1.19f));
    EXPECT_GT(toned(1.19f), toned(1.2f));
    EXPECT_EQ(toned(1.2f), toned(1.8f));
    EXPECT_GT(toned(1.8f), toned(1.81f));
}

TEST(ToneBranch, AFaceGetsBrighterStill) {
    Toned toned({.face = true});
    const ScenePlaces& scene = toned.burst.scene;
    const cv::Mat1w without = toned();
    const __tag_rect face = {scene.face.x, scene.face.y, scene.face.br().x, scene.face.br().y};
    QHDRP_FaceList faces = {1, &face};
    toned.merge.run.faceList = &faces;
    const cv::Mat1w with = toned();
    EXPECT_GE(toned.light(with, scene.face) / toned.light(without, scene.face), 2);
    EXPECT_NEAR(toned.light(with, scene.dark) / toned.light(without, scene.dark), 1, 0.1);
    // The merge holds a pointer to this list, so the next run sees the new count without being
    // told.
    faces.faceCount = 0;
    EXPECT_TRUE(same(toned(), without));
}

TEST(ToneBranch, AnySizeAndAnyFaceStayWithinTheFrame) {
    for (const cv::Size size : {cv::Size(32, 24), cv::Size(62, 46), cv::Size(600, 26), cv::Size(34, 302)}) {
        Toned toned({.size = size});
        const __tag_rect whole = {0, 0, size.width, size.height};
        // The first rectangle covers far more than the frame, the second begins beyond its right
        // edge and the third ends before it starts. Together they must act like one face that
        // fills the frame exactly.
        const __tag_rect wild[] = {{INT_MIN, INT_MIN, INT_MAX, INT_MAX}, {9000, 0, 9900, 20}, {20, 20, 4, 4}};
        QHDRP_FaceList faces = {1, &whole};
        toned.merge.run.faceList = &faces;
        const cv::Mat1w expected = toned();
        faces = {3, wild};
        const ShuffledRows shuffled;
        EXPECT_TRUE(same(toned(), expected)) << size;
        // A count below zero is accepted even without rectangles, whereas a count of 1 with no
        // rectangles gives status 2.
        faces = {-1, nullptr};
        EXPECT_FALSE(same(toned(), expected)) << size;
        faces = {1, nullptr};
        // Calls the merge directly, since Toned's own call expects status 0.
        toned.merge(toned.burst.frames);
        EXPECT_EQ(toned.merge.status, 2);
    }
    // 32 x 24 passed above; one Bayer cell less either way is refused.
    for (const cv::Size size : {cv::Size(30, 24), cv::Size(32, 22)}) {
        Merge merge = {.switches = {.tone_mapping = true}};
        merge({cv::Mat1w(size, uint16_t(2000))});
        EXPECT_EQ(merge.status, 2) << size;
    }
}
