/*
 * Runs the denoising merge on simulated night bursts, whose true motion and noise-free frames are
 * known, and measures alignment, noise, detail and what happens when memory runs out. A helper
 * prepares shading planes, setup and output, and returns frame 0 after the merge beside the same
 * frame without merging and without noise. The merge writes its result into frame 0 and may narrow
 * the crop, so both are read after the call. Two tests drive the tracker directly through its
 * handle.
 */
#include "dkr/merge/mfdenoise.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "burst/handle.h"
#include "common/raw_format.h"
#include "support/night_burst.h"

namespace {
struct Merged {
    int status;
    cv::Mat1w frame, as_it_was;   // frame 0
    cv::Mat1w clean, alone;       // what a burst without noise gives, and the noisy frame 0 by itself
    __tag_rect crop;

    // Decibels won by merging, compared with frame 0 after shading and gain alone, inside the crop
    // that came back.
    double gained() const {
        const cv::Rect inside = as_rect(crop);
        return psnr(frame, clean, inside, 14) - psnr(alone, clean, inside, 14);
    }
};

Merged merge(NightBurst burst) {
    // Passing the burst by value copies headers, not pixels. Without this the caller's frame 0
    // would be overwritten, and a second run would start from a merged frame.
    burst.frames[0] = burst.frames[0].clone();   // the one that changes
    std::vector<_tag_RAWImage> MFArray;
    for (size_t i = 0; i < burst.frames.size(); ++i) MFArray.push_back(burst.raw(i));
    const _tag_RAWImage first = MFArray[0];
    TenebraInitParam setup = {};
    setup.lsc = burst.lens_shading();
    setup.croprect = {100, 0, first.width, first.height};
    cv::Mat1w gains(burst.options.size), plane(gains.size());
    const GainPlanes shading = gain_planes(gains.ptr<uint16_t>(), gains.size());
    lsc_rescale(setup.lsc, shading, first.bayer, first.awbGain, 1);
    KVIMOFFSCREEN output = {};
    convertRaw2Kvim(plane, &output, first.bayer, first.bitDepth);
    effect_param effect = {};
    effect.mf_noisevar = int(first.totalGain / 2 + 25);

    const auto alone = [&](const cv::Mat1w& frame) {
        const cv::Mat1w copy = frame.clone();
        _tag_RAWImage raw = first;
        raw.data = reinterpret_cast<uint16_t*>(copy.data);
        apply_lsc_digitalgain(raw, shading);
        return copy;
    };
    // The frame shares its pixels with frame 0 and so shows the result after the call; as_it_was
    // needs a copy of its own, made before.
    Merged merged = {.status = 0, .frame = burst.frames[0], .as_it_was = burst.frames[0].clone(),
                     .clean = alone(burst.clean[0]), .alone = alone(burst.frames[0]), .crop = {}};
    merged.status = mfdenoise(MFArray, shading, setup, effect, output);
    merged.crop = setup.croprect;
    return merged;
}

// Texture of all sizes, as bark, walls and clouds have it.
cv::Mat3f natural_scene(cv::Size size, double light, double stops) {
    cv::Mat1f texture(size, 0.0f), grain(size), layer;
    cv::RNG random(7);
    for (int cell = 2; cell <= 256; cell *= 2) {
        random.fill(grain, cv::RNG::NORMAL, 0, 1);
        // The 2 extra cells cover what the division cuts off: for a width of 1000 and cells of
        // 256, 3 + 2 = 5 cells give 1280 pixels.
        cv::resize(grain({{0, 0}, size / cell + cv::Size(2, 2)}), layer, {}, cell, cell, cv::INTER_CUBIC);
        texture += layer({{0, 0}, size});
    }
    // Eight layers of about unit spread add up to a spread of sqrt(8). Dividing by it and raising
    // 2 to the result makes one standard deviation the given number of stops.
    cv::exp(texture * (stops * std::log(2) / std::sqrt(8)), texture);
    cv::Mat3f scene;
    cv::merge(std::vector<cv::Mat>(3, texture * light), scene);
    return scene;
}

// How much of the scene's fine detail is left: 1 is all.
double detail(const Merged& merged) {
    const auto fine = [](const cv::Mat1w& frame) {
        cv::Mat1f light, soft;
        // Averaging 2 x 2 pixels removes the Bayer pattern; what the blur then takes away is the
        // fine detail.
        cv::resize(cv::Mat1f(frame), light, frame.size() / 2, 0, 0, cv::INTER_AREA);
        cv::GaussianBlur(light, soft, {}, 2);
        return cv::Mat1f(light - soft)({{20, 20}, light.size() - cv::Size(40, 40)}).clone();
    };
    const cv::Mat1f there = fine(merged.clean);
    // A projection on the clean detail: a merge that keeps half of it gives 0.5, and noise
    // unrelated to it hardly counts.
    return fine(merged.frame).dot(there) / there.dot(there);
}

// px, at the worst corner of a frame of 1024 x 768. The transform counts cells of 2 x 2 pixels.
double corner_error(const QHDRP_Transform& transform, const cv::Matx23d& motion) {
    double worst = 0;
    for (const cv::Point& corner : {cv::Point(0, 0), cv::Point(1024, 0), cv::Point(0, 768), cv::Point(1024, 768)}) {
        // Column 1024 is 512 in cells; after the division by the third coordinate the result is
        // doubled back to pixels.
        const cv::Vec3f at = transform * cv::Vec3f(float(corner.x) / 2, float(corner.y) / 2, 1);
        const cv::Vec2d found(2 * at[0] / at[2], 2 * at[1] / at[2]);
        const double error = cv::norm(found - motion * cv::Vec3d(corner.x, corner.y, 1));
        if (!(error <= worst)) worst = error;
    }
    return worst;
}
}

TEST(MfDenoise, FindsHowFramesLie) {
    for (const float isp_gain : {1.0f, 0.25f}) {
        NightBurst burst = shoot({.ev = std::vector<float>(8), .isp_gain = isp_gain, .shift = 40, .rotation = 1});
        // Darker by 0.7 around black: 1024 stays 1024, and 2024 becomes 1724. The frame must still
        // be aligned.
        burst.frames[3] = burst.frames[3] * 0.7 + 1024 * 0.3;
        cv::flip(shoot({.ev = {0}, .seed = 9}).frames[0], burst.frames[5], -1);   // of something else
        const VrlInputImages images = burst.images();
        HDRPHandle* handle = nullptr;
        ASSERT_EQ(QHDRP_HDRPLUS_Init(nullptr, QHDRP_conv_standard, &handle), 0);
        QHDRP_SetParams(handle, {.blackLevel = {1024, 1024, 1024, 1024}, .wbGain = {1.9f, 1, 1, 1.6f},
                                 .sensorGain = 16, .ispGain = isp_gain});
        EXPECT_EQ(QHDRP_ProcessFrames_MT(handle, {images.images, 8}, {}, align_gray_to), 0);
        // Frame 5 shows another scene, so it must be left at the identity rather than at a chance
        // fit.
        EXPECT_EQ(handle->transform[5], QHDRP_Transform::eye());
        for (const size_t i : {1, 2, 3, 4, 6, 7})
            EXPECT_LT(corner_error(handle->transform[i], burst.motion[i]), 2) << i << ' ' << isp_gain;
        QHDRP_HDRPLUS_Uninit(handle);
    }
}

TEST(MfDenoise, TheTrackerAlignsYuvFramesToo) {
    const NightBurst burst = shoot({.ev = {0, 0, 0}, .shift = 30, .rotation = 0});
    std::vector<cv::Mat> planar, packed;
    for (const cv::Mat1w& raw : burst.frames) {
        cv::Mat light, luma, chroma(raw.size(), CV_8UC1, cv::Scalar(128));
        cv::cvtColor(raw, light, cv::COLOR_BayerBG2GRAY);
        cv::sqrt(cv::Mat1f(light - 1024), light);
        // With 14 bits the root is at most sqrt(16383 - 1024) = 124, so twice that fits in 8 bits.
        light.convertTo(luma, CV_8U, 2);
        cv::vconcat(luma, chroma, planar.emplace_back());
        cv::merge(std::vector{luma, chroma}, packed.emplace_back());
    }
    for (const uint32_t format : {2050, 1537, 1281}) {
        std::vector<KVIMOFFSCREEN> frames;
        for (cv::Mat& image : format == 1281 ? packed : planar) {
            uint8_t* const chroma = image.ptr(image.rows / 2);
            frames.push_back({format, 1024, 768, {image.data, chroma, chroma}, {}});
        }
        HDRPHandle* handle = nullptr;
        ASSERT_EQ(QHDRP_HDRPLUS_Init(nullptr, QHDRP_conv_standard, &handle), 0);
        EXPECT_EQ(QHDRP_ProcessFrames_MT(handle, frames, {}, align_gray_to), 0);
        for (const size_t i : {1, 2}) EXPECT_LT(corner_error(handle->transform[i], burst.motion[i]), 2) << format;
        QHDRP_HDRPLUS_Uninit(handle);
    }
}

TEST(MfDenoise, CleansAHandHeldBurst) {
    // Bright frames have less noise to lose.
    for (const auto& [isp_gain, gained] : {std::pair(1.0f, 7), std::pair(0.25f, 4)}) {
        const Merged merged = merge(shoot({.ev = std::vector<float>(8), .isp_gain = isp_gain}));
        EXPECT_EQ(merged.status, 0);
        EXPECT_GT(merged.gained(), gained) << isp_gain;
        EXPECT_NEAR(cv::mean(merged.frame)[0] / cv::mean(merged.clean)[0], 1, 0.005) << isp_gain;
        EXPECT_EQ(merged.crop.left, 100);          // as narrow as before
        EXPECT_GT(merged.crop.bottom - merged.crop.top, 740);
    }
}

// Light in parts of white; a display shows them nearly flat. The last scene is too faint to align by: there the noise
// mustn't move what lies still.
TEST(MfDenoise, AHandKeepsTheDetailOfFaintTexture) {
    // The share of the tripod's detail that must survive a moving hand. At 0, for the faintest
    // scene, some positive rest is enough, while the tripod's own limit still holds.
    const struct { double light, stops, kept; } cases[] = {
        {0.01, 0.6, 0.88}, {0.3, 0.3, 0.88}, {0.45, 0.6, 0.88}, {0.7, 0.3, 0.88}, {0.01, 0.2, 0}};
    for (const auto& c : cases) {
        ShootOptions options = {.size = {768, 576}, .ev = {0, 0, 0, 0}, .shift = 20};
        options.picture = natural_scene(options.size + cv::Size(scene_margin, scene_margin) * 2, c.light, c.stops);
        const double by_hand = detail(merge(shoot(options)));
        options.shift = options.rotation = 0;
        const double on_a_tripod = detail(merge(shoot(options)));
        EXPECT_GT(on_a_tripod, 0.95) << c.light << ", " << c.stops << " stops";
        EXPECT_GT(by_hand, c.kept * on_a_tripod) << c.light << ", " << c.stops << " stops";
    }
}

// Where only the alignment lacks memory, the frames are merged as they lie.
TEST(MfDenoise, EveryAllocationMayFail) {
    const NightBurst burst = shoot({.size = {320, 240}, .ev = std::vector<float>(4), .shift = 3});
    host::fail_allocation(0);
    EXPECT_EQ(merge(burst).status, ok);
    // One merge has run by now, so blocks that stay allocated are in held already, and later runs
    // must come back to that number. The count says how many single failures there are to try.
    const int allocations = host::fail_allocation(0), held = host::blocks_held();
    EXPECT_GT(allocations, 100);
    for (int n = 1; n <= allocations; ++n) {
        host::fail_allocation(n);
        const Merged merged = merge(burst);
        EXPECT_EQ(host::blocks_held(), held) << n;
        // Success in spite of the failure means the merge could do without that block, and it must
        // still clean. Otherwise frame 0 has to be as it was, bit for bit.
        if (merged.status == ok) EXPECT_GT(merged.gained(), 2) << n;
        else
            EXPECT_TRUE(merged.status == no_memory && cv::norm(merged.frame, merged.as_it_was, cv::NORM_INF) == 0) << n;
    }
    // Disarms the failure, so that tests after this one get their memory.
    host::fail_allocation(0);
}
