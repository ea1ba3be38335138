#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "dkr/fusion/demosaic_fusion.h"
#include "support/raw_over.h"
#include "support/run_settings.h"

namespace {
constexpr int full = 16383;
const cv::Size size(1024, 768);
const cv::Point lamp(700, 250);
constexpr int lamp_radius = 50;

// A gray scene in levels of the brightest exposure: shadows, and a lamp at 3 to 8 times what is clipped there.
cv::Mat1f dark_scene() {
    cv::Mat1f scene(size);
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) {
            const double wave = std::sin(x * 0.11) * std::cos(y * 0.07);
            const bool in_lamp = std::hypot(x - lamp.x, y - lamp.y) < lamp_radius;
            scene(y, x) = float(in_lamp ? full * (5.5 + 2.5 * wave) : 600 * (1 + 0.6 * wave));
        }
    return scene;
}

// Aligned exposures of it, as the stages before fusion leave them.
struct Exposures {
    explicit Exposures(const cv::Mat1f& scene) : ev{-4, -2, 0} {
        for (const float by : ev) {
            cv::Mat1w frame;
            cv::Mat(cv::min(scene * std::exp2(by), full)).convertTo(frame, CV_16U);
            frames.push_back(frame);
            _tag_RAWImage record = raw_over(frame);
            record.ev = by;
            record.totalGain = 4;
            records.push_back(record);
        }
    }
    // The mask is a thumbnail: highlights that have moved.
    cv::Mat1w fuse(int tone_length, const cv::Mat& hl_ghost = {}, const cv::Mat& portrait = {}) {
        RAW_HDR hdr(records, 3, 1, true, nullptr, 2, portrait);
        hdr.ghost_map = cv::Mat::zeros(hdr.thumb_height, hdr.thumb_width, CV_8UC1);
        hdr.hl_ghost = hl_ghost.empty() ? hdr.ghost_map : hl_ghost;
        for (const cv::Mat1w& frame : frames) {
            cv::Mat small;
            cv::resize(frame, small, hdr.ghost_map.size(), 0, 0, cv::INTER_AREA);
            small.convertTo(small, CV_8U, 1 / 64.0);
            hdr.gray_plain.push_back(small);
            hdr.gray_track.push_back(small.clone());
        }
        effect_param effect = {};
        effect.sn_scale = 1;
        effect.tone_length = tone_length;
        cv::Mat out(size, CV_16SC1);
        demosic_preprocess(hdr);
        demosaic_hdr(hdr, records[2], out, effect);
        return retyped(out, CV_16UC1);
    }
    std::vector<float> ev;
    std::vector<cv::Mat1w> frames;
    std::vector<_tag_RAWImage> records;
};

double correlation(const cv::Mat& a, const cv::Mat& b) {
    cv::Mat1f x, y;
    a.convertTo(x, CV_32F);
    b.convertTo(y, CV_32F);
    x -= cv::mean(x)[0];
    y -= cv::mean(y)[0];
    return x.dot(y) / std::sqrt(x.dot(x) * y.dot(y));
}
}

TEST(DemosaicFusion, LampsKeepTheirTextureAndShadowsAreBrighter) {
    const RunSettings settings;
    const cv::Mat1f scene = dark_scene();
    Exposures exposures(scene);
    const cv::Rect inside(lamp.x - 30, lamp.y - 30, 60, 60), shadows(50, 450, 800, 250);
    const cv::Mat1w reference = exposures.frames[2].clone();
    ASSERT_EQ(cv::norm(reference(inside), cv::NORM_INF), full);
    const cv::Mat1w fused = exposures.fuse(0);
    EXPECT_GT(correlation(fused(inside), scene(inside)), 0.97);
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
        return cv::mean(exposures.fuse(0, mask)(inside))[0];
    };
    cv::Mat1b moved(192, 256, uint8_t(0));
    moved(cv::Rect(45, 120, 40, 40)) = 255;
    EXPECT_GT(level({}), 5000);
    EXPECT_LT(level(moved), 900);
}

TEST(DemosaicFusion, ModesWithStagesOfTheirOwnKeepLampAndShadows) {
    const cv::Mat1f scene = dark_scene();
    const cv::Rect inside(lamp.x - 30, lamp.y - 30, 60, 60), shadows(50, 450, 400, 250);
    const cv::Mat portrait(192, 256, CV_8UC1, cv::Scalar(0));
    for (const int mode : {515, 1660, 8208}) {
        const RunSettings settings(mode);
        Exposures exposures(scene);
        const cv::Mat1w fused = exposures.fuse(30, {}, portrait.clone());
        EXPECT_GT(cv::mean(fused(shadows))[0], 1100) << mode;
        EXPECT_GT(correlation(fused(inside), scene(inside)), 0.97) << mode;
    }
}

TEST(DemosaicFusion, DenoiseMasksFollowTheBrightness) {
    const std::vector<cv::Mat> grays = {cv::Mat1b(1, 1, 138), cv::Mat1b(1, 1, 128), cv::Mat1b(1, 1, 118)};
    cv::Mat1b darkest(1, 1), brightest(1, 1);
    calc_weight_samllmask(grays, darkest, brightest);
    EXPECT_EQ(darkest(0), 85);
    EXPECT_EQ(brightest(0), 85);
}
