/*
 * Checks the building blocks of the pyramid fusion one by one: the weights given to four
 * exposures, their Laplacian blend, the limits put on the fused level, and the corrections of tone
 * and portraits. Where the inputs are uniform, one pixel tells the result; the blend alone also
 * gets noise and is compared with pyramids built by OpenCV. Levels have 14 bits, 0 to 16383,
 * except for the linear weights with 12. Mode, light and camera state are globals, so a case that
 * depends on them sets them before its call.
 */
#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "dkr/fusion/fusion_tone.h"
#include "dkr/fusion/fusion_weights.h"
#include "dkr/fusion/laplacian_blending.h"
#include "dkr/fusion/raw_hdr_fusion.h"
#include "support/rows.h"
#include "support/run_settings.h"

namespace {
using Images = std::vector<cv::Mat>;

Images flat(cv::Size size, std::initializer_list<int> levels) {
    Images images;
    for (const int level : levels) images.emplace_back(size, CV_16SC1, cv::Scalar(level));
    return images;
}

// Copying the vector alone would share the pixels, and a function that writes its weights in place
// would change the original as well.
Images copies(const Images& images) {
    Images copied;
    for (const cv::Mat& image : images) copied.push_back(image.clone());
    return copied;
}

std::vector<int> first_pixels(const Images& images) {
    std::vector<int> levels;
    for (const cv::Mat& image : images) levels.push_back(image.at<int16_t>(0, 0));
    return levels;
}

Images noisy(cv::Size size, int levels) {
    Images images;
    cv::RNG random(5);
    for (int k = 0; k < 4; ++k) {
        cv::Mat image(size, CV_16SC1);
        random.fill(image, cv::RNG::UNIFORM, 0, levels);
        cv::blur(image, image, {9, 9});
        images.push_back(image);
    }
    return images;
}
}

TEST(FusionWeights, FavourTheExposureThatSuitsTheBrightness) {
    // The weights add up to 16383 but for what rounding down loses: 4 x 4095 = 16380, 3 x 5461 =
    // 16383. A first or second mask of 255 takes its exposure out, and the others share its part.
    const struct {
        int mode, lux;
        std::vector<int> levels;
        int first, second, portrait;
        std::vector<int> expected;
    } cases[] = {
        {0, 0, {0, 0, 0, 255}, 0, 0, 0, {0, 0, 16383, 0}},                     // nothing fits any exposure
        {0, 0, {255, 255, 255, 255}, 0, 0, 0, {16330, 40, 11, 0}},
        {0, 0, {20, 40, 80, 127}, 0, 0, 0, {0, 2, 815, 15565}},
        {0, 0, {168, 158, 148, 127}, 0, 0, 0, {4095, 4095, 4095, 4095}},
        {0, 0, {168, 158, 148, 127}, 255, 0, 0, {0, 5461, 5461, 5461}},
        {0, 0, {168, 158, 148, 127}, 0, 255, 0, {5461, 0, 5461, 5461}},
        {1660, 0, {175, 165, 155, 134}, 0, 0, 0, {4095, 4095, 4095, 4095}},    // its bells lie higher
        {8208, 339, {178, 168, 158, 137}, 0, 0, 0, {4095, 4095, 4095, 4095}},
        {8208, 340, {168, 158, 148, 127}, 0, 0, 0, {4095, 4095, 4095, 4095}},
        {8208, 340, {168, 158, 148, 127}, 0, 0, 255, {0, 0, 16383, 0}},        // portraits come from the reference
        {0, 340, {168, 158, 148, 127}, 0, 0, 255, {4095, 4095, 4095, 4095}},
    };
    for (const auto& c : cases) {
        const RunSettings settings(c.mode);
        GlobalLuxIndex = c.lux;
        Images grays;
        // From 8 bits to 14. The 5 is less than a step of 64, so 168 x 64 + 5 = 10757 still
        // belongs to level 168.
        for (const int level : c.levels) grays.emplace_back(16, 16, CV_16SC1, cv::Scalar(level * 64 + 5));
        const Images weights = flat({16, 16}, {0, 0, 0, 0});
        const cv::Mat first(16, 16, CV_8UC1, cv::Scalar(c.first)), second(16, 16, CV_8UC1, cv::Scalar(c.second));
        const cv::Mat portrait(4, 4, CV_8UC1, cv::Scalar(c.portrait));
        // Without a portrait an empty mask is passed, not one of zeros. The weights are const only
        // as headers: the results are written into their pixels.
        calc_weight_mask(grays, c.portrait ? portrait : cv::Mat(), weights, first, second, 14);
        EXPECT_EQ(first_pixels(weights), c.expected)
            << "mode " << c.mode << ", levels " << testing::PrintToString(c.levels);
    }
}

TEST(FusionWeights, ThoseOfTheLinearFusionShiftInOneModeAndAreNeverSmoothed) {
    for (const auto& [mode, shift] : {std::pair(1, 0), {1660, 7}, {8208, 0}, {1651, 0}}) {
        const RunSettings settings(mode);
        const Images grays = flat({16, 16}, {0, 0, 0, 0}), weights = copies(grays);
        // Only the first pixel gets a level, on 12 bits: (168 + 7) x 16 = 2800 for the first
        // exposure in mode 1660. The neighbours stay at 0, so smoothing would mix their weights
        // into it. Four shares of 1023 make 4092 of 4095.
        for (size_t k = 0; const int middle : {168, 158, 148, 127})
            OutS16{grays[k++]}(0, 0) = int16_t((middle + shift) * 16);
        calc_weight_mask(grays, weights, 12);
        EXPECT_EQ(first_pixels(weights), std::vector(4, 1023)) << mode;
    }
}

TEST(FusionWeights, SomeModesSmoothThem) {
    const auto widest_step = [](int mode) {
        const RunSettings settings(mode);
        Images grays = flat({64, 64}, {0, 0, 0, 0}), weights = copies(grays);
        // All four exposures go from black to white at column 32. The fourth has nearly all the
        // weight on the left and none on the right, so without smoothing its weight falls by
        // almost 16383 between two pixels.
        for (size_t k = 0; k < 4; ++k) grays[k].colRange(32, 64) = 16383;
        const cv::Mat still(64, 64, CV_8UC1, cv::Scalar(0));
        calc_weight_mask(grays, {}, weights, still, still, 14);
        int widest = 0;
        for (int x = 1; x < 64; ++x)
            widest = std::max(widest, std::abs(weights[3].at<int16_t>(9, x) - weights[3].at<int16_t>(9, x - 1)));
        return widest;
    };
    EXPECT_GT(widest_step(0), 15000);
    // A mean over 7 pixels turns the fall into a ramp of 16383 / 7 = 2340 per pixel, one over 12
    // into 1365.
    EXPECT_NEAR(widest_step(8199), 16383 / 7, 50);
    EXPECT_NEAR(widest_step(1587), 16383 / 12, 50);
}

// Three levels are too few for the corrections of tone: what remains is the blend alone.
TEST(LaplacianBlending, EqualsWholePyramids) {
    const RunSettings settings;
    const auto blend = [](const Images& images, const Images& weights, const Images& spare) {
        const ShuffledRows shuffled;
        cv::Mat out;
        Laplacianblending(images, weights, out, {}, 14, {}, spare, true, 6);
        return out;
    };
    const auto turned = [](Images images) {
        for (cv::Mat& image : images) image = image.t();
        return images;
    };
    const cv::Size size(201, 136);   // OpenCV 4.6 gets the last row of an odd height wrong
    // Weights average about 4096, so four of them come to about 16384, and the shift by 14 below
    // keeps the level.
    const Images images = noisy(size, 16384), weights = noisy(size, 8192);
    const cv::Mat out = blend(images, copies(weights), {});
    // The blend must not depend on direction: turned inputs give the turned result, bit for bit,
    // and spare images change nothing.
    EXPECT_EQ(cv::norm(blend(turned(images), turned(weights), flat(size, {0, 0})), out.t(), cv::NORM_INF), 0);

    std::vector<Images> image_levels(4), weight_levels(4);
    for (size_t k = 0; k < 4; ++k) {
        cv::buildPyramid(images[k], image_levels[k], 2);
        cv::buildPyramid(weights[k], weight_levels[k], 2);
    }
    cv::Mat expected;
    for (size_t level = 3; level-- > 0;) {
        const cv::Size at = image_levels[0][level].size();
        cv::Mat sum(at, CV_32SC1, cv::Scalar(0)), up;
        for (size_t k = 0; k < 4; ++k) {
            cv::Mat detail = image_levels[k][level].clone();
            // The coarsest level is blended whole, the finer ones only by what the next coarser
            // lacks.
            if (level < 2) {
                // The size is given because it may be odd: 201 halves to 101, which would double
                // to 202 by default.
                cv::pyrUp(image_levels[k][level + 1], up, at);
                detail -= up;
            }
            for (int y = 0; y < at.height; ++y)
                for (int x = 0; x < at.width; ++x)
                    sum.at<int>(y, x) += detail.at<int16_t>(y, x) * weight_levels[k][level].at<int16_t>(y, x);
        }
        cv::Mat fused(at, CV_16SC1);
        // Shifting rounds negative sums down, where a division would round towards zero: -1 >> 14
        // is -1.
        for (int y = 0; y < at.height; ++y)
            for (int x = 0; x < at.width; ++x)
                fused.at<int16_t>(y, x) = cv::saturate_cast<int16_t>(sum.at<int>(y, x) >> 14);
        // Clipped at each finer level and not just at the end, since the next one builds on the
        // clipped values.
        if (level < 2) {
            cv::pyrUp(expected, up, at);
            fused += up;
            fused = cv::min(cv::max(fused, 0), 16383);
        }
        expected = fused;
    }
    EXPECT_EQ(cv::norm(out, expected, cv::NORM_INF), 0);
}

TEST(LaplacianBlending, SumsOfProductsSaturate) {
    cv::Mat out = flat({5, 3}, {0})[0];
    // (1000 + 3000) x 8192 >> 14 = 2000. The second pair comes to -60000 x 16383 >> 14, about
    // -59997, and must stop at the lowest 16-bit value instead of wrapping round.
    calc_mul_image16s(flat({5, 3}, {1000, 3000}), flat({5, 3}, {8192, 8192}), out, 14);
    EXPECT_EQ(out.at<int16_t>(2, 4), 2000);
    calc_mul_image16s(flat({5, 3}, {-30000, -30000}), flat({5, 3}, {16383, 16383}), out, 14);
    EXPECT_EQ(out.at<int16_t>(0, 0), -32768);
}

// In the order of the exposures; the fused level, and what becomes of it.
TEST(ResultYFix, KeepsBetweenDarkestAndBrightest) {
    // A fused 9500 comes down to the brightest input, 9000, and one of 9000 rises nearly to the
    // darkest, 12000. Under a mask of 255 a level of 5000 stays in mode 1651, but in mode 1660, or
    // with camera state 3, it is raised to 12495.
    const struct { int mode, state; std::vector<int> inputs; int fused, mask, expected; } cases[] = {
        {0, 0, {1000, 2000, 4000, 9000}, 800, 0, 797},        // barely raised: the second input isn't bright
        {0, 0, {12000, 16383, 16383, 16383}, 9000, 0, 11953},
        {0, 0, {1000, 2000, 4000, 9000}, 9500, 0, 9000},
        {0, 0, {1000, 2000, 4000, 9000}, 5000, 255, 5000},
        {1660, 0, {1000, 16383, 16383, 16383}, 5000, 255, 12495},
        {1651, 0, {1000, 16383, 16383, 16383}, 5000, 255, 5000},
        {1651, 3, {1000, 16383, 16383, 16383}, 5000, 255, 12495},
    };
    for (const auto& c : cases) {
        const RunSettings settings(c.mode);
        GlobalCamerastate = c.state;
        Images inputs;
        for (const int level : c.inputs) inputs.push_back(flat({4, 4}, {level})[0]);
        cv::Mat result = flat({4, 4}, {c.fused})[0];
        ResultYFix(result, inputs, 14, cv::Mat(4, 4, CV_8UC1, cv::Scalar(c.mask)));
        EXPECT_EQ(result.at<int16_t>(3, 3), c.expected) << c.mode << ' ' << c.fused;
    }
}

TEST(FusionTone, BrightAreasMakeRoomAsFarAsAskedFor) {
    const RunSettings settings;
    const std::vector<uint16_t> look(16384);
    const std::vector<Images> exposures(3, flat({16, 16}, {0, 0, 0, 0, 0}));
    // The more is asked for, the lower 15000 ends, and even 0 takes off 333. The largest int must
    // lead to 0 rather than overflow.
    for (const auto& [curve_shadow, expected] :
         std::vector<std::pair<int, int>>{{0, 14667}, {100, 12300}, {INT32_MAX, 0}}) {
        cv::Mat fused = flat({16, 16}, {15000})[0];
        effect_param effect = {};
        effect.curve_shadow = curve_shadow;
        axb_adjustFusion_face(fused, {}, exposures, 4, 14, effect, look);
        EXPECT_EQ(fused.at<int16_t>(3, 3), expected) << curve_shadow;
    }
}

// Inputs at 2000 and 6000 are the two brightest, and the blend alone gives 1850. The left half is a portrait.
TEST(LaplacianBlending, PortraitsMoveTowardsTheBrightExposures) {
    // In mode 0 a share of 0 puts the portrait near the second brightest input, 2000, and 100 near
    // the brightest, 6000; 50 gives 2000 + (6000 - 2000) / 2 = 4000.
    const struct { int mode, lux, scene, bright_share, least, most; } cases[] = {
        {0, 0, 0, 0, 1900, 2050},
        {0, 0, 0, 50, 3800, 4100},
        {0, 0, 0, 100, 5700, 6050},
        {0, 0, 0, 2000000, 5700, 6050},      // comes from outside: taken as 100
        {1421, 0, 0, 100, 2100, 2500},       // only where the brightest is dark itself
        {1660, 0, 0, 100, 5700, 6050},
        {1660, 0, 10, 100, 2500, 2900},      // protected alone
        {8208, 384, 0, 100, 4000, 4500},     // half the way
        {8208, 385, 0, 100, 2500, 2900},
        {8206, 0, 0, 0, 2500, 2900},
    };
    // Faces are corrected from 128 x 128 samples up, on 101 pixels or more.
    const cv::Size size(1664, 1024);
    cv::Mat portrait(192, 256, CV_8UC1, cv::Scalar(0));
    portrait.colRange(0, 128) = 255;
    for (const auto& c : cases) {
        const RunSettings settings(c.mode);
        GlobalLuxIndex = c.lux;
        GlobalSceneMode = c.scene;
        effect_param effect = {};
        effect.lPortraitBright = c.bright_share;
        cv::Mat out;
        // The weights add up to 16383: (500 x 2000 + 1000 x 5000 + 2000 x 8000 + 6000 x 1383) >>
        // 14 = 1849.
        Laplacianblending(flat(size, {500, 1000, 2000, 6000}), flat(size, {2000, 5000, 8000, 1383}), out, portrait, 14,
                          effect);
        EXPECT_GE(out.at<int16_t>(500, 250), c.least) << c.mode << ' ' << c.scene;
        EXPECT_LE(out.at<int16_t>(500, 250), c.most) << c.mode << ' ' << c.scene;
        EXPECT_NEAR(out.at<int16_t>(500, 1600), 1850, 100);
    }
}
