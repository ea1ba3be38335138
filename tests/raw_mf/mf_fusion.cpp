/*
 * Runs the whole merge of raw frames through createRAWMF and judges what it writes over frame 0.
 * Synthetic bursts supply noisy frames along with the clean scene, so a gain can be measured in
 * dB. Other tests use flat or single frames whose result is known exactly. The last one checks
 * that a refused burst leaves the assertion's text in the log and frame 0 as it was.
 */
#include "raw_mf/mf_fusion.h"

#include <functional>

#include <gtest/gtest.h>

#include "mf/lens_shading.h"
#include "support/night_burst.h"
#include "support/raw_over.h"
#include "support/textured_burst.h"

namespace {
// Both sides are multiples of 16, and 272 is just above the 4 x 64 that the largest tile demands.
const cv::Size small(320, 272);

// Frame 0 of a copy is fused into, so that a burst serves many runs.
struct Fusion {
    // Only frame 0 is cloned. The later frames refer to the burst's own samples, so a burst of
    // several frames must outlive this object.
    explicit Fusion(const TexturedBurst& burst) : result(burst.taken.clone()) {
        for (const cv::Mat1w& frame : burst.frames) {
            frames.push_back(raw_over(frames.empty() ? result : frame, burst.options.pattern, burst.options.depth));
            frames.back().sensorGain = burst.options.gain;
            std::ranges::fill(frames.back().blackLevel, burst.black);
        }
        // Kept apart from frames.size() so that a test can ask for fewer or more frames than it
        // passes.
        count = int(frames.size());
    }

    // guarded turns a failed assertion into a status. Strength and tile size must be set before
    // run, and valid is filled in only on success.
    int run() {
        return guarded([&] {
            const std::shared_ptr<RAW_MF> fusion = createRAWMF(frames, count, &lsc, gains);
            fusion->setStrength(strength);
            fusion->setTileSize(tile);
            fusion->run();
            valid = fusion->getValidRect();
            return ok;
        });
    }

    cv::Mat1w result;
    std::vector<_tag_RAWImage> frames;
    int count, tile = 32;
    float strength = 1.25f;
    _tag_NOR_LenshadingTable lsc = {};
    cv::Mat gains;
    __tag_rect valid = {};
};

// A frame of 14 bits as the fusion should leave it, without lens shading.
cv::Mat1w without_black(const TexturedBurst& burst, const cv::Mat1w& frame) {
    // White stays where it is: with white 16383 and black 1024 the stretch is 1.0667, which takes
    // 1024 to 0 and 16383 to 16383. Samples below black are cut to 0 by the conversion.
    const double stretch = double(burst.white) / (burst.white - burst.black);
    cv::Mat1w light;
    frame.convertTo(light, CV_16U, stretch, -burst.black * stretch);
    return light;
}

// dB by which the result is nearer to the scene than frame 0 is.
double gained(const TexturedBurst& burst, const cv::Mat1w& result, cv::Rect where) {
    const cv::Mat1w clean = without_black(burst, burst.clean[0]);
    // Both sides have black removed in the same way, so the difference counts noise alone.
    return psnr(result, clean, where, 14) - psnr(without_black(burst, burst.taken), clean, where, 14);
}

void expect_gain_at_every_tile_size(const TexturedBurst& burst, double least) {
    for (const int tile : {16, 32, 64}) {
        Fusion fusion(burst);
        fusion.tile = tile;
        ASSERT_EQ(fusion.run(), ok);
        EXPECT_GT(gained(burst, fusion.result, burst.middle()), least) << tile;
    }
}

double largest_difference(const cv::Mat& a, const cv::Mat& b) { return cv::norm(a, b, cv::NORM_INF); }
}

TEST(RawMf, OneFrameIsOnlyCorrected) {
    for (const int depth : {10, 12, 14})
        for (const int pattern : {QBP_RGGB, QBP_GRBG, QBP_GBRG, QBP_BGGR}) {
            NightBurst burst = shoot({.size = small, .pattern = pattern, .depth = depth, .ev = {0}});
            _tag_NOR_LenshadingTable lsc = burst.lens_shading();
            const _tag_RAWImage frame = burst.raw(0);

            // Must be built before the run, which overwrites burst.frames[0]. Samples of 10 bits
            // are multiplied by 16 to reach the 14 bits of the result.
            cv::Mat1w expected = burst.frames[0] * (1 << (14 - depth)), block(small);
            _tag_RAWImage widened = raw_over(expected, pattern);
            std::ranges::fill(widened.blackLevel, 1024);
            // The planes lie in block, which has to live until they have been applied.
            const GainPlanes planes = gain_planes(block[0], small);
            lsc_rescale(lsc, planes, pattern, frame.awbGain, 1);
            apply_lsc_digitalgain(widened, planes);

            // With no gains given, the fusion must work them out from the lens shading table.
            createRAWMF({frame}, 1, &lsc, {})->run();
            EXPECT_LE(largest_difference(burst.frames[0], expected), 4) << depth << ' ' << pattern;
        }
}

TEST(RawMf, EachColourLosesItsOwnBlackLevel) {
    const int black[] = {250, 260, 270, 280};   // R, Gr, Gb, B
    for (const int pattern : {QBP_RGGB, QBP_GRBG, QBP_GBRG, QBP_BGGR}) {
        cv::Mat1w cell(2, 2);
        // Each site holds exactly the black level of its colour, so a level taken from the wrong
        // channel leaves at least 10 behind or cuts in the wrong place.
        for (int site = 0; site < 4; ++site) cell(site) = uint16_t(black[channel_at(pattern, site)]);
        const cv::Mat1w dark = cv::repeat(cell, small.height / 2, small.width / 2);
        _tag_RAWImage frame = raw_over(dark, pattern, 12);
        std::ranges::copy(black, frame.blackLevel);
        // A gain of 1024 is 1. The run writes into dark itself.
        createRAWMF({frame}, 1, nullptr, cv::Mat1w(small, 1024))->run();
        EXPECT_EQ(cv::countNonZero(dark), 0) << pattern;
    }
}

TEST(RawMf, AClippedLampStaysWhiteAtAnyGain) {
    Fusion fusion(TexturedBurst({.count = 1, .size = small, .light = 0.001f}));
    // A view into the result, so the check below sees what the run wrote.
    const cv::Mat1w lamp = fusion.result({100, 100, 40, 40}).setTo(16383);
    fusion.frames[0].ispGain = 64;
    // 4096 is a gain of 4, which makes 256 with the ISP's 64. A sample that wrapped instead of
    // saturating would turn dark.
    fusion.gains = cv::Mat1w(small, 4096);
    ASSERT_EQ(fusion.run(), ok);
    EXPECT_EQ(cv::countNonZero(lamp != 16383), 0);
}

TEST(RawMf, IdenticalFramesEqualOne) {
    TexturedBurst burst({.count = 1, .size = small, .light = 0.15f});
    Fusion one(burst);
    // The three entries share one set of samples. That works because Fusion clones frame 0 before
    // anything is written.
    burst.frames.assign(3, burst.taken);
    Fusion three(burst);
    ASSERT_EQ(one.run(), ok);
    ASSERT_EQ(three.run(), ok);
    EXPECT_EQ(largest_difference(one.result, three.result), 0);
}

TEST(RawMf, MovingFramesLoseTheirNoiseAndLeaveNoGhost) {
    TexturedBurst burst({.step = {-6, 4}});
    // A mean of five frames leaves a fifth of the noise's variance, and 10 log10(5) = 7.0 dB.
    expect_gain_at_every_tile_size(burst, 6.5);   // 7.0 is the limit

    // Each later frame gets a bright patch that frame 0 lacks. Merged at full weight, one would
    // raise the mean by about 1500 / 5 = 300, far beyond the 5 allowed below.
    for (int i = 1; i < 5; ++i) burst.frames[size_t(i)](burst.patch(i)) += 1500;
    Fusion fusion(burst);
    ASSERT_EQ(fusion.run(), ok);
    const cv::Mat1w clean = without_black(burst, burst.clean[0]);
    for (int i = 1; i < 5; ++i) {
        // Takes the patch back to where frame 0 shows that part of the scene. For i = 2 and a step
        // of (-6, 4) it moves 12 right and 8 up.
        const cv::Rect patch = burst.patch(i) - i * burst.options.step;
        EXPECT_NEAR(cv::mean(fusion.result(patch))[0], cv::mean(clean(patch))[0], 5) << i;
    }
}

TEST(RawMf, TurningFramesLoseTheirNoise) {
    expect_gain_at_every_tile_size(TexturedBurst({.step = {-6, 4}, .turn = 0.15, .gain = 16}), 5.5);
}

// Cut at 0 before they are merged, frames without light would keep the mean of half their noise.
TEST(RawMf, NoiseBelowBlackDarkensTheShadows) {
    const TexturedBurst burst({.size = small, .gain = 16, .light = 0});
    Fusion fusion(burst);
    ASSERT_EQ(fusion.run(), ok);
    // Noise of both signs cancels only if it is merged before the cut, which brings the mean well
    // below that of a single cut frame.
    EXPECT_LT(cv::mean(fusion.result)[0], 0.6 * cv::mean(without_black(burst, burst.taken))[0]);
}

// That is one more than the tracker takes.
TEST(RawMf, SeventeenFramesAreMerged) {
    const TexturedBurst burst({.count = 17, .size = small});
    Fusion fusion(burst);
    ASSERT_EQ(fusion.run(), ok);
    // 10 log10(17) = 12.3 dB. Most of that is reached only if the seventeenth frame does no harm.
    EXPECT_GT(gained(burst, fusion.result, {{}, small}), 10);   // 12.3 is the limit
}

TEST(RawMf, BeyondMultiplesOf16TheFrameKeepsItsInput) {
    const TexturedBurst burst({.count = 2, .size = {300, 150}});
    Fusion fusion(burst);
    fusion.frames.push_back({});                     // not among those that are asked for
    fusion.gains = cv::Mat1w(144, 288, 1024);        // no more than is used
    ASSERT_EQ(fusion.run(), ok);
    // The frame is used up to 288 x 144. The valid part begins 8 in from the left and the top and
    // ends where the used part does: 8 + 280 = 288 and 8 + 136 = 144.
    EXPECT_EQ(as_rect(fusion.valid), cv::Rect(8, 8, 280, 136));
    const cv::Rect used(0, 0, 288, 144);
    EXPECT_GT(gained(burst, fusion.result, used), 2.5);
    // Puts the input back over the used part, so any difference that remains lies in the border,
    // which the run must not touch.
    burst.taken(used).copyTo(fusion.result(used));
    EXPECT_EQ(largest_difference(fusion.result, burst.taken), 0);
}

TEST(RawMf, WhatCannotBeFusedIsRefused) {
    const TexturedBurst burst({.count = 2, .size = small});
    // Changes only the size that the frames claim, never beyond the samples they have.
    const auto resize = [](Fusion& fusion, cv::Size size, int tile) {
        for (_tag_RAWImage& frame : fusion.frames) frame.width = size.width, frame.height = size.height;
        fusion.tile = tile;
    };
    // Each text is the start of the assertion expected in the log. The first side of 256 fails
    // because it must be more than 4 x 64. The second would pass with 4 x 48 = 192, so its refusal
    // shows that 48 is rounded up.
    const struct { const char* logged; std::function<void(Fusion&)> change; } cases[] = {
        {"kd_min(szraw.width, szraw.height) > 4 * tilesize, at prepare",
         [&](Fusion& f) { resize(f, {320, 256}, 64); }},
        {"kd_min(", [&](Fusion& f) { resize(f, {256, 272}, 48); }},   // which runs as 64
        {"(szraw.width | szraw.height) % 2 == 0", [&](Fusion& f) { resize(f, {319, 272}, 32); }},
        {"0 < fnum", [](Fusion& f) { f.count = 0; }},
        {"fnum <= static_cast<int>(rawinputs.size()), at MF_Impl", [](Fusion& f) { f.count = 3; }},
        {"frame.size()", [](Fusion& f) { f.frames[1].height -= 2; }},
        {"is_bayer_pattern", [](Fusion& f) { f.frames[0].bayer = 4; }},
        {"strength", [](Fusion& f) { f.strength = 0; }},
        {"strength", [](Fusion& f) { f.strength = NAN; }},
        {"lscGain", [](Fusion& f) { f.gains = cv::Mat1w(270, 320, 1024); }},
        {"lscGain", [](Fusion& f) { f.gains = cv::Mat1f(small, 1); }},
    };
    for (const auto& c : cases) {
        Fusion fusion(burst);
        c.change(fusion);
        // Capturing must start before the run, and reading the text below ends it.
        testing::internal::CaptureStderr();
        EXPECT_EQ(fusion.run(), bad_argument) << c.logged;
        EXPECT_NE(testing::internal::GetCapturedStderr().find(std::string("Assert occurs: ") + c.logged),
                  std::string::npos) << c.logged;
        // The refusal has to come before the first write into frame 0.
        EXPECT_EQ(largest_difference(fusion.result, burst.taken), 0) << c.logged;
    }
}
