#include <gtest/gtest.h>

#include "common/cells.h"
#include "raw_mf/mf_impl.h"
#include "raw_mf/patchMatch.h"
#include "support/night_burst.h"
#include "support/raw_over.h"

namespace {
// A hand-held burst, with every stage before the matcher done.
struct HandHeld {
    HandHeld(cv::Size size, float shift)
        : burst(shoot({.size = size, .ev = {0, 0, 0, 0, 0}, .shift = shift})), lsc(burst.lens_shading()),
          fusion({burst.raw(0), burst.raw(1), burst.raw(2), burst.raw(3), burst.raw(4)}, 5, &lsc, {}) {
        fusion.setStrength(1.25f);
        fusion.setTileSize(32);
        fusion.prepare();
        fusion.Luminary();
        fusion.get_homo_martix();
    }

    // Matches and weighs: no cell may leave the image. Returns the share of the dark cells in sight that end within a
    // pixel of where they went.
    double dark_cells_placed() {
        MF_Impl::Matcher(fusion).calc();
        fusion.WeighLumi();
        const cv::Mat2i places = fusion.fields[0];
        const cv::Rect2d inside({}, cv::Size2d(fusion.halfSize - cv::Size(cell_side - 1, cell_side - 1)));
        const cv::Point2d centre(7.75, 7.75);   // of a cell's samples, at half size
        int dark = 0, placed = 0;
        for (size_t i = 1; i < burst.frames.size(); ++i)
            for (const cv::Point place : places) {
                const cv::Point2d from = 2 * (cv::Point2d(place) + centre);
                const cv::Point2d went = cv::Point2d(burst.motion[i] * cv::Vec3d(from.x, from.y, 1)) / 2 - centre;
                const cv::Point2d found = fusion.fields[i].at<cv::Point>(place / cell_step);
                EXPECT_TRUE(inside.contains(found)) << i << place;
                if (!inside.contains(went) || cell_mean(fusion.linearGray[0], place) > 51) continue;
                ++dark;
                placed += std::abs(found.x - went.x) <= 1 && std::abs(found.y - went.y) <= 1;
            }
        EXPECT_GT(dark, 200);
        return double(placed) / dark;
    }

    NightBurst burst;
    _tag_NOR_LenshadingTable lsc;
    MF_Impl fusion;
};

// Cell by cell, in double precision.
cv::Mat4d plain_summary(const MF_Impl& fusion) {
    cv::Mat4d total(fusion.halfSize, cv::Vec4d());
    const auto fade = [](int offset, int at, int length) {
        return at < cell_step || at >= length - cell_step ? 1 : cell_window(offset);
    };
    for (const cv::Point place : cv::Mat2i(fusion.fields[0]))
        for (int k = 0; k < cell_area; ++k) {
            const cv::Point cell = place / cell_step, offset(k % cell_side, k / cell_side), at = place + offset;
            const cv::Vec4d own = fusion.cnPlanes[0].at<cv::Vec4s>(at);
            cv::Vec4d mean = own;
            for (size_t i = 1; i < fusion.cnPlanes.size(); ++i) {
                const cv::Vec4d other = fusion.cnPlanes[i].at<cv::Vec4s>(fusion.fields[i].at<cv::Point>(cell) + offset);
                mean += (other - own) * double(fusion.weights[i].at<float>(cell)) / fusion.frameCount;
            }
            total(at) += mean * fade(offset.x, at.x, total.cols) * fade(offset.y, at.y, total.rows);
        }
    return total;
}
}

TEST(RawMfStages, HomographiesPlaceTheDarkCells) {
    HandHeld held({1296, 1040}, 20);
    EXPECT_GE(held.dark_cells_placed(), 0.95);
    for (cv::Matx33d& homography : held.fusion.homographies) homography(2, 2) = 0;
    EXPECT_LT(held.dark_cells_placed(), 0.8);
}

// With two levels, every second frame of calc begins its scans the other way. That shows where nothing fits well.
TEST(RawMfStages, TheMatcherCarriesItsDirectionOn) {
    const cv::Mat1w raw(1024, 1024, uint16_t{0});
    MF_Impl fusion(std::vector(5, raw_over(raw)), 5, nullptr, raw);
    fusion.setStrength(1);
    fusion.setTileSize(16);
    fusion.prepare();
    cv::RNG random(1);
    for (cv::Mat& luminance : fusion.linearGray) {
        luminance.create(fusion.halfSize, CV_16SC1);
        random.fill(luminance, cv::RNG::UNIFORM, 0, 1024);
    }
    const MF_Impl::Matcher matcher(fusion);
    matcher({0, 5});
    std::vector<cv::Mat> alone;
    for (const cv::Mat& field : fusion.fields) alone.push_back(field.clone());
    matcher.calc();
    for (size_t i = 1; i < 5; ++i) EXPECT_EQ(cv::norm(alone[i], fusion.fields[i], cv::NORM_INF) == 0, i % 2 == 1) << i;
}

// Flat frames, one brighter than the other in the last site alone: the weights can be worked out by hand.
TEST(RawMfStages, WeightsFollowTheNoiseModel) {
    cv::Mat1w flat(272, 320, 1600), brighter = flat + cv::repeat(cv::Mat1w({2, 2}, {0, 0, 0, 64}), 136, 160);
    std::vector<_tag_RAWImage> frames = {raw_over(flat), raw_over(brighter)};
    frames[0].luxIndex = 520;
    MF_Impl fusion(frames, 2, nullptr, cv::Mat1w(flat.size(), 1024));
    fusion.setStrength(2);
    fusion.prepare();
    EXPECT_FLOAT_EQ(fusion.threshold, 0.15f);
    EXPECT_FLOAT_EQ(fusion.noiseA, 0.0550057f);
    EXPECT_FLOAT_EQ(fusion.noiseB, 1.2766f);
    fusion.Luminary();
    fusion.get_homo_martix();
    EXPECT_EQ(fusion.homographies[1](2, 2), 0);     // nothing to track
    MF_Impl::Matcher(fusion).calc();

    fusion.WeighLumi();
    const cv::Mat& weights = fusion.weights[1];
    EXPECT_NEAR(weights.at<float>(8, 10), 0.6064, 1e-3);   // luminances of 200 and 204, a variance of 24.56
    EXPECT_NEAR(weights.at<float>(0, 0), 1.2110, 1e-3);    // twice that in the corner
    fusion.WeighColor();
    EXPECT_NEAR(weights.at<float>(8, 10), 0.8714, 1e-3);   // a variance of 45,800 against 64²
    EXPECT_NEAR(weights.at<float>(0, 0), 0.9312, 1e-3);
}

TEST(RawMfStages, SummaryAgreesWithThePlainLoop) {
    HandHeld held({320, 272}, 5);
    MF_Impl& fusion = held.fusion;
    MF_Impl::Matcher(fusion).calc();
    fusion.WeighLumi();
    fusion.WeighColor();
    const cv::Mat expected = cv::max(plain_summary(fusion).reshape(1), 0);
    fusion.Summary();
    EXPECT_LT(cv::norm(cv::Mat1d(fusion.cnPlanes[0].reshape(1)), expected, cv::NORM_INF), 0.51);
}
