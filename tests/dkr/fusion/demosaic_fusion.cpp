/*
 * Fuses three synthetic exposures of one scene into a single raw frame and checks what became of
 * lamp, shadows, moved things and faces. A helper hands the exposures, the masks and 8-bit
 * thumbnails to the preprocessing and then to the fusion, in that order. The camera mode is a
 * setting of the whole run, so the tests that fuse keep a RunSettings alive around their calls.
 * The last test skips this path and asks for the denoise masks alone.
 */
#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "dkr/fusion/dark_scene.h"
#include "dkr/fusion/demosaic_fusion.h"
#include "support/run_settings.h"

namespace {
// The masks are thumbnails: highlights that have moved, and other things.
cv::Mat1w fuse(const Exposures& exposures, int tone_length, const cv::Mat& hl_ghost = {},
               const cv::Mat& portrait = {}, const cv::Mat& ghost_map = {}) {
    RAW_HDR hdr(exposures.records, 3, 1, true, nullptr, 2, portrait);
    // An empty mask argument means that nothing moved; zeros of the thumbnail's size take its
    // place.
    const cv::Mat nothing = cv::Mat::zeros(hdr.thumb_height, hdr.thumb_width, CV_8UC1);
    hdr.ghost_map = ghost_map.empty() ? nothing : ghost_map;
    hdr.hl_ghost = hl_ghost.empty() ? nothing : hl_ghost;
    for (const cv::Mat1w& frame : exposures.frames) {
        cv::Mat small;
        cv::resize(frame, small, hdr.ghost_map.size(), 0, 0, cv::INTER_AREA);
        // From 14 bits to 8: 8000 / 64 = 125. Full, 16383, would round to 256 and saturates at
        // 255.
        small.convertTo(small, CV_8U, 1 / 64.0);
        hdr.gray_plain.push_back(small);
    }
    effect_param effect = {};
    effect.sn_scale = 1;
    effect.tone_length = tone_length;
    cv::Mat out(scene_size, CV_16SC1);
    demosic_preprocess(hdr);
    demosaic_hdr(hdr, exposures.records[2], out, effect);
    return retyped(out, CV_16UC1);
}
}

TEST(DemosaicFusion, LampsKeepTheirTextureAndShadowsAreBrighter) {
    const RunSettings settings;
    const cv::Mat1f scene = dark_scene();
    Exposures exposures(scene);
    const cv::Rect shadows(50, 450, 800, 250);
    const cv::Mat1w reference = exposures.frames[2].clone();
    // The lamp is at least 3 times full, so this exposure is white there. At -2 EV it still
    // reaches 2 times full; only at -4 EV, with 3/16 to 8/16 of full, is its whole texture
    // recorded.
    ASSERT_EQ(cv::norm(reference(inside_lamp), cv::NORM_INF), full);
    const cv::Mat1w fused = fuse(exposures, 0);
    EXPECT_GT(correlation(fused(inside_lamp), scene(inside_lamp)), 0.97);
    const double brighter = cv::mean(fused(shadows))[0] / cv::mean(reference(shadows))[0];
    EXPECT_GT(brighter, 1.10);
    EXPECT_LT(brighter, 1.20);
}

// A light that only the brightest exposure has seen.
TEST(DemosaicFusion, HighlightsThatMovedStayOut) {
    const RunSettings settings;
    const cv::Mat1f scene = dark_scene();
    const cv::Rect passing(200, 500, 120, 120), inside(230, 530, 60, 60);
    const auto level = [&](const cv::Mat& mask) {
        Exposures exposures(scene);
        exposures.frames[2](passing) = full;
        return cv::mean(fuse(exposures, 0, mask)(inside))[0];
    };
    // Thumbnails are a quarter as wide: columns 45 to 85 are 180 to 340 in the frame, a margin of
    // 20 pixels around the light.
    cv::Mat1b moved(192, 256, uint8_t(0));
    moved(cv::Rect(45, 120, 40, 40)) = 255;
    EXPECT_GT(level({}), 5000);
    EXPECT_LT(level(moved), 900);
}

// Something bright that only the middle exposure has seen, before a wall.
TEST(DemosaicFusion, WhatMovedStaysOut) {
    const RunSettings settings;
    cv::Mat1f scene = dark_scene();
    scene.rowRange(400, 768) = 8000;
    const cv::Rect passing(200, 500, 120, 120), inside(230, 530, 60, 60);
    cv::Mat1b moved(192, 256, uint8_t(0));
    moved(cv::Rect(45, 120, 40, 40)) = 255;
    const auto level = [&](bool passes, const cv::Mat& mask) {
        Exposures exposures(scene);
        if (passes) exposures.frames[1](passing) = 5000;
        return cv::mean(fuse(exposures, 0, {}, {}, mask)(inside))[0];
    };
    // The wall is 2000 in the middle exposure, and what passes is 5000 there. Dividing by the run
    // without it leaves only its own influence. Below, both runs get the mask, so that the effect
    // of the mask itself cancels.
    EXPECT_GT(std::abs(level(true, {}) / level(false, {}) - 1), 0.14);
    EXPECT_NEAR(level(true, moved) / level(false, moved), 1, 0.05);
}

TEST(DemosaicFusion, ModesWithStagesOfTheirOwnKeepLampAndShadows) {
    const cv::Mat1f scene = dark_scene();
    const cv::Rect shadows(50, 450, 400, 250);
    const cv::Mat portrait(192, 256, CV_8UC1, cv::Scalar(0));
    for (const int mode : {515, 1660, 8208}) {
        const RunSettings settings(mode);
        Exposures exposures(scene);
        const cv::Mat1w fused = fuse(exposures, 30, {}, portrait.clone());
        EXPECT_GT(cv::mean(fused(shadows))[0], 1100) << mode;
        EXPECT_GT(correlation(fused(inside_lamp), scene(inside_lamp)), 0.97) << mode;
    }
}

// At a length of 1, tone mapping lifts nothing else.
TEST(DemosaicFusion, SomeModesBringFacesUpToTheReference) {
    cv::Mat1f scene = dark_scene();
    const cv::Rect face(200, 500, 200, 200);
    scene.rowRange(400, 768) = 8000;
    const cv::Mat portrait(192, 256, CV_8UC1, cv::Scalar(255));
    for (const auto& [mode, lifted] : {std::pair(0, 1.0), {1660, 1.16}, {8208, 1.13}}) {
        const RunSettings settings(mode);
        const auto level = [&](int length) {
            return cv::mean(fuse(Exposures(scene), length, {}, portrait.clone())(face))[0];
        };
        // At a length of 1 the faces of mode 1660 come out 16 percent brighter than at 0; those of
        // mode 0 must stay, within 4 percent.
        EXPECT_NEAR(level(1) / level(0), lifted, 0.04) << mode;
    }
}

TEST(DemosaicFusion, DenoiseMasksFollowTheBrightness) {
    const std::vector<cv::Mat> grays = {cv::Mat1b(1, 1, 138), cv::Mat1b(1, 1, 128), cv::Mat1b(1, 1, 118)};
    cv::Mat1b darkest(1, 1), brightest(1, 1);
    // 85 is a third of 255: at these levels the three exposures share the weight equally.
    calc_weight_samllmask(grays, darkest, brightest);
    EXPECT_EQ(darkest(0), 85);
    EXPECT_EQ(brightest(0), 85);
}
