/*
 * Checks how a burst is sorted from dark to bright and divided into frames to merge (MFArray) and
 * exposure levels to fuse (HDRArray), along with bit depth, black levels, tripod bursts and
 * shading strength. A Burst makes the frames and the setup; the tests of preprocess pass the
 * frames as both input and working list, then read the sorted lists. Since sorting moves the
 * frames, each carries its first position in luxIndex, and numbers() reads these back.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "dkr/black_levels.h"
#include "dkr/correct_image.h"
#include "dkr/preprocess.h"
#include "dkr/tenebra.h"
#include "support/night_burst.h"
#include "support/run_settings.h"

namespace {
// What preprocessing is called with. Frames differ in their lux index, which it leaves alone: that is their number.
struct Burst {
    // Holds the samples that frames refer to: painting over one of its images later changes what
    // preprocess gets.
    NightBurst burst;
    std::vector<_tag_RAWImage> frames;
    TenebraState state;
    TenebraInitParam setup = {};
    effect_param effect = {};

    explicit Burst(const std::vector<float>& ev, int depth = 14)
        : Burst(ShootOptions{.size = {64, 48}, .depth = depth, .ev = ev}) {}
    explicit Burst(const ShootOptions& options) : burst(shoot(options)) {
        for (size_t i = 0; i < options.ev.size(); ++i) {
            frames.push_back(burst.raw(i));
            frames.back().luxIndex = int(i);
            // Only whole stops are stated: -0.7 becomes 0 and -2.2 becomes -2. Cases that tell
            // -0.7 from 0 therefore show that the order doesn't rest on this field alone.
            frames.back().ev = std::trunc(options.ev[i]);
        }
        setup.camerastate = 2;
        setup.ai_workmode = 1;
        setup.lsc = burst.lens_shading();
        setup.tuning.use_outer_param = 1;
    }
};

std::vector<int> numbers(const std::vector<_tag_RAWImage>& frames) {
    std::vector<int> numbers;
    for (const _tag_RAWImage& frame : frames) numbers.push_back(frame.luxIndex);
    return numbers;
}
}

TEST(Preprocess, SortsABurstByExposure) {
    // In the first case frames 5 and 4 are darkest. The four at 0 follow by their distance from
    // frame 4, as 3, 2, 1, 0; they are merged and form the third level. Where fewer numbers than
    // exposures are listed, the surplus darkest frames have been dropped.
    struct {
        std::vector<float> ev;
        int status;
        std::vector<int> order;
        size_t merged, levels;
    } cases[] = {
        {{0, 0, 0, 0, -2, -4}, ok, {5, 4, 3, 2, 1, 0}, 4, 3},
        {{-4, -2, 0, 0}, ok, {0, 1, 2, 3}, 2, 3},
        {{0, -4, 0, -2, 0}, ok, {1, 3, 2, 4, 0}, 3, 3},          // next to the second-darkest first
        {{0, 0, -2, -2.2f, -4}, ok, {4, 3, 2, 1, 0}, 2, 3},       // one level for both of them
        {{0.5f, 0.5f, 0, -0.5f}, ok, {3, 2, 1, 0}, 2, 3},         // within one step
        {{-0.7f, 0, 0, -1.4f}, ok, {3, 0, 2, 1}, 2, 3},
        {{0, 0, -2, -4, -4, -4}, ok, {4, 2, 1, 0}, 2, 3},         // one of the darkest stays
        {{0, 0, -0.15f, -0.3f, -2, -4}, ok, {5, 4, 3, 2, 1, 0}, 3, 3},   // one has drifted away
        {{0.263f, 0, 0.029f, 0.287f, 0.151f}, bad_argument, {1, 0, 2, 3, 4}, 0, 0},   // one exposure that varies
        {{0, 0, 0, -4}, bad_argument, {3, 2, 1, 0}, 0, 0},
        {{0, 0, -2, -4, -6}, bad_argument, {4, 3, 2, 1, 0}, 0, 0},
        {{0, -2, -4}, bad_argument, {2, 1, 0}, 0, 0},
        {{0}, bad_argument, {0}, 0, 0},
    };
    for (const auto& [ev, status, order, merged, levels] : cases) {
        Burst run(ev);
        BurstFrames sorted{.input = run.frames, .working = run.frames, .MFArray = {}, .HDRArray = {}, .copies = {}};
        EXPECT_EQ(preprocess(run.state, sorted, run.setup, &run.effect, {}), status) << ::testing::PrintToString(ev);
        // Holds for refused bursts too: the working list is already sorted by then, while the
        // other two lists stay empty.
        EXPECT_EQ(numbers(sorted.working), order);
        EXPECT_EQ(sorted.MFArray.size(), merged);
        EXPECT_EQ(sorted.HDRArray.size(), levels);
    }
}

TEST(Preprocess, RefusesWhatDoesntGoTogether) {
    // The callback asks to stop, so a burst that passes the checks ends as cancelled. That tells
    // it from a refused one without doing the whole work.
    const auto status = [](void (*spoil)(Burst&)) {
        Burst run({0, 0, -2, -4});
        spoil(run);
        BurstFrames sorted{.input = run.frames, .working = run.frames, .MFArray = {}, .HDRArray = {}, .copies = {}};
        return preprocess(run.state, sorted, run.setup, &run.effect,
                          {[](int32_t, void*, void*) { return 6; }, nullptr});
    };
    EXPECT_EQ(status([](Burst&) {}), cancelled);
    EXPECT_EQ(status([](Burst& run) { run.setup.lsc.bEnableLSC = 0; }), bad_argument);
    EXPECT_EQ(status([](Burst& run) { run.frames[3].blackLevel[0] = 0; }), bad_argument);
    // Shading that is off was refused above; it passes once the first black level is 0 in every
    // frame. A 0 in one frame alone is refused as well.
    EXPECT_EQ(status([](Burst& run) {
        run.setup.lsc.bEnableLSC = 0;
        for (_tag_RAWImage& frame : run.frames) frame.blackLevel[0] = 0;
    }), cancelled);
}

TEST(Preprocess, ABrightMiddleExposureJoinsTheMerge) {
    // Its frames are taken with less gain than the others, for so much longer.
    const struct { float gain, longer; bool joins; } cases[] = {{4, 2, true}, {16, 2, false}, {16, 4, true}};
    for (const auto& [gain, longer, joins] : cases) {
        Burst run({0, 0, -2, -2, -4}, 12);
        for (_tag_RAWImage& frame : run.frames) frame.sensorGain = frame.totalGain = gain;
        for (const size_t i : {2, 3}) {
            // What the gain loses the shutter makes up, so their product and the place in the
            // order stay the same. The middle frames end up with sensor gains of 2, 8 and 4, and
            // only the 8 keeps them out of the merge.
            run.frames[i].sensorGain /= longer;
            run.frames[i].shutter *= longer;
        }
        // The mean keeps the brightness and removes all detail.
        run.burst.frames[2].setTo(cv::mean(run.burst.frames[2]));  // the sharper one is frame 3
        BurstFrames sorted{.input = run.frames, .working = run.frames, .MFArray = {}, .HDRArray = {}, .copies = {}};
        ASSERT_EQ(preprocess(run.state, sorted, run.setup, &run.effect, {}), ok);
        ASSERT_EQ(sorted.MFArray.size(), joins ? 3u : 2u);
        EXPECT_LT(run.setup.ref_idx, 2);                           // never the one that joins
        EXPECT_EQ(numbers(sorted.HDRArray)[0], 4);
        EXPECT_EQ(numbers(sorted.HDRArray)[1], 3);                 // the fusion's other frame stays in its place
        const cv::Mat brightest = samples(sorted.working.back()), third = samples(sorted.working[2]);
        // 1024 is the black level at 14 bits. A frame that joins has been brought to the
        // brightness of the others, a ratio of 1; one that doesn't stays two stops below, about
        // 0.25, which the tolerance around 0.3 covers.
        EXPECT_NEAR((cv::mean(third)[0] - 1024) / (cv::mean(brightest)[0] - 1024), joins ? 1 : 0.3, 0.1);
    }
}

TEST(Preprocess, TheMiddleExposureIsFusedWhicheverFrameIsSharper) {
    // Frame 2 comes second in the order of exposure. It may leave part of its exposure to the digital gain, or lack it.
    const struct { size_t blurred; float ev, isp_gain; } cases[] = {{2, -2, 1}, {3, -2, 1}, {3, -3, 2}, {3, -2.2f, 1}};
    for (const auto& [blurred, ev, isp_gain] : cases) {
        SCOPED_TRACE(testing::Message() << blurred << ' ' << ev);
        Burst run(ShootOptions{.size = {640, 544}, .ev = {0, 0, ev, -2, -4}, .shift = 0, .rotation = 0});
        // Taken at ev, but stated as -2 like frame 3. At -3 an ispGain of 2 makes up the missing
        // stop, as -3 + log2(2) = -2; at -2.2 with a gain of 1 nothing does.
        run.frames[2].ev = -2;
        run.frames[2].ispGain = isp_gain;
        const cv::Rect patch = run.burst.scene.patches.back(), texture = run.burst.scene.texture;
        // Cloned before the texture is flattened and the frames are fused, either of which may
        // change frame 3.
        const cv::Mat1w taken = run.burst.frames[3].clone(), clean = run.burst.clean[3];
        // A view into the burst, so setTo below wipes the texture in the frame itself and leaves
        // the other frame as the sharper one.
        cv::Mat1w flattened = run.burst.frames[blurred](texture);
        flattened.setTo(cv::mean(flattened));

        BurstFrames sorted{.input = run.frames, .working = run.frames, .MFArray = {}, .HDRArray = {}, .copies = {}};
        ASSERT_EQ(preprocess(run.state, sorted, run.setup, &run.effect, {}), ok);
        const _tag_RAWImage& middle = sorted.HDRArray[1];
        const auto light = [&](const cv::Mat& frame) { return cv::mean(frame(patch))[0] - middle.blackLevel[0]; };
        // The clean picture is that of -2. A frame 0.2 stops short reaches 2^-0.2 = 0.87 of its
        // light, still within 0.15.
        EXPECT_NEAR(light(samples(middle)) * middle.ispGain / light(clean), 1, 0.15);
        // The real exposure replaces the stated one: -2.2 comes out although the frame said -2.
        EXPECT_NEAR(middle.ev, ev + std::log2(isp_gain), 0.01);
        // Such samples are only half as bright as the clean ones, so their difference would
        // measure light rather than noise.
        if (isp_gain > 1) continue;
        EXPECT_LT(noise_between(samples(middle), clean, patch), 0.85 * noise_between(taken, clean, patch));
        // Taking detail from the flattened frame would push this difference far up, whereas the
        // flat patch above only shows that noise went down.
        EXPECT_LT(noise_between(samples(middle), clean, texture), 2 * noise_between(taken, clean, texture));
    }
}

TEST(Preprocess, MergesSixteenFramesAtMost) {
    std::vector<float> ev(20);
    // This leaves eighteen frames at 0, two more than are merged.
    ev[18] = -2;
    ev[19] = -4;
    Burst run(ev);
    BurstFrames sorted{.input = run.frames, .working = run.frames, .MFArray = {}, .HDRArray = {}, .copies = {}};
    EXPECT_EQ(preprocess(run.state, sorted, run.setup, &run.effect, {}), ok);
    EXPECT_EQ(sorted.MFArray.size(), 16u);
}

TEST(Preprocess, BringsSamplesAndBlackLevelsToFourteenBits) {
    // From 10 to 14 bits is a factor of 16, so 64 becomes 1024. A level already at 1024 isn't
    // multiplied again, and mode 8194 ends at 1024 even from 200, which would give 3200.
    struct { int mode, black, expected; } cases[] = {{0, 64, 1024}, {0, 1024, 1024}, {8194, 200, 1024}};
    for (const auto& [mode, black, expected] : cases) {
        const RunSettings settings(mode);
        Burst run({0}, 10);
        std::ranges::fill(run.frames[0].blackLevel, black);
        const int before = run.frames[0].data[0];
        batchConvertRawBits(run.frames, 14);
        EXPECT_EQ(run.frames[0].blackLevel[3], expected);
        EXPECT_EQ(run.frames[0].data[0], 16 * before);
    }
}

TEST(Preprocess, SomeCameraModesMoveBlackLevels) {
    // frame is the place in the sorted list, darkest first, and shifts are added to 1024 for each
    // of the four channels. At a gain of 5, mode 2319 lowers the last channel by 8 in place 1 but
    // by 2 in places 0 and 2. Mode 1 moves nothing.
    struct { int mode; float isp_gain; int frame, shifts[4]; } cases[] = {
        {2319, 5, 0, {-2, -2, -2, -2}}, {2319, 5, 1, {-2, -2, -2, -8}}, {2319, 5, 2, {-2, -2, -2, -2}}, {2319, 12, 1, {-16, -16, -16, -16}},
        {8194, 3, 0, {-3, -3, -3, -3}}, {8194, 3, 1, {0, 0, 0, 0}}, {8194, 9, 3, {-6, -6, -6, -6}}, {8194, 1.5f, 3, {0, 0, 0, 0}},
        {1566, 5, 2, {0, 8, 8, 8}}, {1566, 7, 0, {0, 16, 16, 16}}, {1, 9, 2, {0, 0, 0, 0}}};
    for (const auto& [mode, isp_gain, frame, shifts] : cases) {
        const RunSettings settings(mode, isp_gain);
        Burst run({0, 0, -2, -4}, 10);
        BurstFrames sorted{.input = run.frames, .working = run.frames, .MFArray = {}, .HDRArray = {}, .copies = {}};
        ASSERT_EQ(preprocess(run.state, sorted, run.setup, &run.effect, {}), ok);
        for (int c = 0; c < 4; ++c)
            EXPECT_EQ(sorted.working[size_t(frame)].blackLevel[c], 1024 + shifts[c])
                << mode << ' ' << isp_gain << ' ' << frame;
    }
}

TEST(Tripod, BecomesAHandHeldBurst) {
    Burst run({-4, -4, -2, -2, 0, 0});
    std::vector<_tag_RAWImage> hand;
    ASSERT_EQ(tripodInput2Hand(run.frames, hand), ok);
    // One frame is kept of each darker pair and two places go to the brightest. The last has the
    // number of frame 5, yet the shutter and samples of frame 4.
    EXPECT_EQ(numbers(hand), (std::vector{0, 2, 4, 5}));
    EXPECT_EQ(hand[3].shutter, run.frames[4].shutter);
    EXPECT_EQ(cv::norm(samples(hand[3]), samples(run.frames[4]), cv::NORM_INF), 0);
    for (const size_t count : {0, 1, 4, 7})
        EXPECT_EQ(tripodInput2Hand(std::vector(count, run.frames[0]), hand), bad_argument) << count;
}

TEST(ShadingStrength, FallsWithTheIspGainInSomeModes) {
    // Mode 515 falls from 1 to about 0.63 when the gain doubles, while mode 516 keeps full
    // strength even at 30.
    struct { int mode; float isp_gain, strength; } cases[] = {
        {515, 1, 1}, {515, 2, 0.6307692f}, {2329, 2.5f, 0.4f}, {2312, 30, 0.4f}, {516, 30, 1}};
    for (const auto& [mode, isp_gain, strength] : cases)
        EXPECT_NEAR(shading_strength(mode, isp_gain), strength, 1e-6) << mode;
}
