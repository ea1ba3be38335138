#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "dkr/fusion/dark_scene.h"
#include "dkr/fusion/demosaic_fusion.h"
#include "support/run_settings.h"

namespace {
// The mask is a thumbnail: highlights that have moved.
cv::Mat1w fuse(const Exposures& exposures, int tone_length, const cv::Mat& hl_ghost = {},
               const cv::Mat& portrait = {}) {
    RAW_HDR hdr(exposures.records, 3, 1, true, nullptr, 2, portrait);
    hdr.ghost_map = cv::Mat::zeros(hdr.thumb_height, hdr.thumb_width, CV_8UC1);
    hdr.hl_ghost = hl_ghost.empty() ? hdr.ghost_map : hl_ghost;
    for (const cv::Mat1w& frame : exposures.frames) {
        cv::Mat small;
        cv::resize(frame, small, hdr.ghost_map.size(), 0, 0, cv::INTER_AREA);
        small.convertTo(small, CV_8U, 1 / 64.0);
        hdr.gray_plain.push_back(small);
        hdr.gray_track.push_back(small.clone());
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
    cv::Mat1b moved(192, 256, uint8_t(0));
    moved(cv::Rect(45, 120, 40, 40)) = 255;
    EXPECT_GT(level({}), 5000);
    EXPECT_LT(level(moved), 900);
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

TEST(DemosaicFusion, DenoiseMasksFollowTheBrightness) {
    const std::vector<cv::Mat> grays = {cv::Mat1b(1, 1, 138), cv::Mat1b(1, 1, 128), cv::Mat1b(1, 1, 118)};
    cv::Mat1b darkest(1, 1), brightest(1, 1);
    calc_weight_samllmask(grays, darkest, brightest);
    EXPECT_EQ(darkest(0), 85);
    EXPECT_EQ(brightest(0), 85);
}
