/*
 * Takes whole bursts of two or three synthetic exposures through alignment, motion masks and the
 * linear fusion, and compares the result with the scene they came from. The helper first lets the
 * alignment fill its structures, then sets the motion to none, builds the masks, and only then
 * runs the preprocessing and the fusion. The last exposure of a burst, at 0 EV, is the reference.
 * fEVBase says in stops how much brighter the result is to be.
 */
#include <gtest/gtest.h>

#include "dkr/deghost/deghost.h"
#include "dkr/deghost/hdr_alignment.h"
#include "dkr/fusion/dark_scene.h"
#include "dkr/fusion/linear_fusion.h"
#include "support/flat_patch.h"
#include "support/rows.h"
#include "support/run_settings.h"
#include "support/sweep.h"

namespace {
struct Settings {
    int mode = 1;
    float fEVBase = 1;
    int ai_workmode = 1;
    int tone_length = 0;
};

// From the thumbnails on, but nothing is taken to have moved as a whole. There are no spare frames.
cv::Mat1w fuse(Exposures exposures, const Settings& chosen) {
    const RunSettings settings(chosen.mode);
    GlobalCamerastate = 3;
    RAW_HDR hdr(exposures.records, unsigned(exposures.records.size()), chosen.ai_workmode, false, nullptr, 3, {});
    get_warp_martix(hdr);
    for (size_t i = 0; i < size_t(hdr.ref_id); ++i) {
        hdr.homo_matrix[i] = {};
        hdr.offsetX[i].setTo(0);
        hdr.offsetY[i].setTo(0);
    }
    // Comes after the reset above, so that the masks are built with the same lack of motion that
    // the fusion gets.
    deghost_hardmask(hdr);
    effect_param effect = {};
    effect.fEVBase = chosen.fEVBase;
    effect.tone_length = chosen.tone_length;
    cv::Mat out(hdr.height, hdr.width, CV_16SC1);
    linearfusion_preprocess(hdr);
    linearfusion_hdrplus(hdr, exposures.records.back(), out, effect);
    return retyped(out, CV_16UC1);
}

const cv::Rect shadows(50, 450, 800, 250);

void expect_lamp_and_shadows(int mode, const std::vector<float>& ev) {
    SCOPED_TRACE(testing::Message() << "mode " << mode << ", " << testing::PrintToString(ev));
    const cv::Mat1f scene = dark_scene();
    const cv::Mat1w fused = fuse(Exposures(scene, ev), {.mode = mode});
    const cv::Mat1w plain = fuse(Exposures(scene, ev), {.mode = mode, .fEVBase = 0});
    EXPECT_GT(correlation(fused(inside_lamp), scene(inside_lamp)), 0.97);
    // One stop of base exposure doubles the shadows: 0.95 of the scene without it, 2 x 0.95 = 1.90
    // with it, within the 1.85 to 2.00 allowed.
    EXPECT_NEAR(cv::mean(fused(shadows))[0] / cv::mean(scene(shadows))[0], 1.925, 0.075);
    EXPECT_NEAR(cv::mean(plain(shadows))[0] / cv::mean(scene(shadows))[0], 0.95, 0.03);

    // A light that only the reference has seen.
    const cv::Rect passing(200, 500, 120, 120), inside(230, 530, 60, 60);
    // The record refers to the pixels of the frame, so painting them afterwards reaches the fusion
    // too.
    Exposures with_light(scene, ev);
    with_light.frames.back()(passing) = full;
    EXPECT_NEAR(cv::mean(fuse(with_light, {.mode = mode})(inside))[0] / cv::mean(fused(inside))[0], 1, 0.02);
}
}

TEST(LinearFusion, LampsKeepTheirTextureAndShadowsFollowTheBaseExposure) {
    expect_lamp_and_shadows(1, {-3, 0});
    expect_lamp_and_shadows(1651, {-3.3f, -1.6f, 0});
}

TEST(LinearFusion, SoTheyDoInOtherModesAndAtOtherExposures) {
    SWEEP();
    for (const int mode : {1, 1660, 1651})
        for (const std::vector<float>& ev : {std::vector{-4.f, -2.f, 0.f}, {-3.3f, -1.6f, 0}, {-3, 0}})
            expect_lamp_and_shadows(mode, ev);
}

// The gain of the bars reaches a little into the light.
TEST(LinearFusion, BesideDarkBarsABrightWindowStaysWhite) {
    const cv::Rect window(300, 200, 400, 300);
    cv::Mat1f scene(scene_size, 600.0f);
    // At -6 EV the window is at 58 / 64 = 0.91 of full; at -3 EV, with 58 / 8 = 7.25 times full,
    // it is white. Only the darkest frame holds it.
    scene(window) = 58.0f * full;
    for (int x = 32; x < window.width; x += 80) scene(window).colRange(x, x + 16) = 600.0f;
    double least, most;
    const cv::Mat1w fused = fuse(Exposures(scene, {-6, -3, 0}), {.mode = 1651});
    // The mask picks the window without its bars, which are at 600.
    cv::minMaxLoc(fused, &least, &most, nullptr, nullptr, scene > full);
    EXPECT_GE(least, 11000);
    EXPECT_LE(most, full);
}

// At 14 EV the brightest of the four exposures is white already.
TEST(LinearFusion, ABaseExposureBeyondAllMeasureSaturates) {
    const cv::Mat1f scene = dark_scene()(cv::Rect(560, 130, 280, 240));
    for (const int mode : {1, 1651}) {
        const auto at = [&](float fEVBase) { return fuse(Exposures(scene), {.mode = mode, .fEVBase = fEVBase}); };
        EXPECT_EQ(cv::norm(at(14), at(20), cv::NORM_INF), 0) << mode;
        // Two to the power of 1e7 is beyond the range of a float or a double, yet the result must
        // stay that of 14 stops.
        EXPECT_NEAR(cv::mean(at(1e7f))[0] / cv::mean(at(14))[0], 1, 0.01) << mode;
    }
}

// In a light that only the darkest frame holds. With an ai_workmode of 2 nothing is denoised.
TEST(LinearFusion, TheDarkFramesAreDenoised) {
    const cv::Size size(256, 192);
    const auto noise = [&](int mode, int ai_workmode) {
        // Six times full: 6/16 of it, 6143, at -4 EV and white in the other two. The noise is
        // copied into the pixels of the dark frame, where its record finds it.
        Exposures exposures(cv::Mat1f(size, 6.0f * full));
        flat_patch(size, 6 * full / 16, 100).copyTo(exposures.frames[0]);
        const cv::Mat1w fused = fuse(exposures, {.mode = mode, .ai_workmode = ai_workmode});
        return spread(fused(cv::Rect(32, 32, 192, 128)));
    };
    for (const auto& [mode, ai_workmode] : {std::pair(1, 0), {1, 1}, {1660, 1}})
        EXPECT_LT(noise(mode, ai_workmode), 0.7 * noise(mode, 2)) << mode << ' ' << ai_workmode;
}

TEST(LinearFusion, ToneMappingLiftsShadowsAndRowsMayComeInAnyOrder) {
    const cv::Mat1f scene = dark_scene()(cv::Rect(560, 130, 282, 242));   // no multiples of 4
    for (const int mode : {1660, 1655}) {
        const cv::Mat1w plain = fuse(Exposures(scene), {.mode = mode});
        const cv::Mat1w lifted = fuse(Exposures(scene), {.mode = mode, .tone_length = 30});
        EXPECT_GT(cv::mean(lifted.row(10))[0], 1.2 * cv::mean(plain.row(10))[0]) << mode;
        // The lifted frame was made before the rows were shuffled. From here to the end of the
        // round they are, and the result must be the same bit for bit.
        const ShuffledRows shuffled;
        EXPECT_EQ(cv::norm(fuse(Exposures(scene), {.mode = mode, .tone_length = 30}), lifted, cv::NORM_INF), 0);
    }
}
