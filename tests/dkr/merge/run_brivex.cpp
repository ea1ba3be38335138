#include "dkr/merge/run_brivex.h"

#include <gtest/gtest.h>

#include "merging.h"
#include "support/run_settings.h"

namespace {
ShootOptions alike(int frames) { return {.ev = std::vector<float>(size_t(frames), 0.0f), .isp_gain = 2}; }
}

TEST(RunBrivex, MergesAHandHeldBurst) {
    Merge merge(alike(5));
    EXPECT_EQ(run_brivex(merge.MFArray, merge.shading, true, merge.setup, merge.output), ok);
    const cv::Mat1w clean = merge.corrected(merge.burst.clean[0]), noisy = merge.corrected(merge.taken);
    for (const cv::Rect& place : {merge.burst.scene.texture, merge.burst.scene.patches[2]}) {
        EXPECT_GT(psnr(merge.plane, clean, place, 14), psnr(noisy, clean, place, 14) + 3);
    }
    EXPECT_EQ(cv::norm(merge.plane, merge.burst.frames[0], cv::NORM_INF), 0);
    EXPECT_EQ(merge.MFArray[0].ispGain, 1);
    const __tag_rect& crop = merge.setup.croprect;
    EXPECT_GT(crop.left, 4);
    EXPECT_GT(crop.right - crop.left, 980);
    EXPECT_LT(crop.right, 1020);
    for (const cv::Rect& left_out : {cv::Rect(0, 0, 1024, 4), cv::Rect(1020, 0, 4, 768)})
        EXPECT_LE(cv::norm(merge.plane(left_out), noisy(left_out), cv::NORM_INF), 12) << left_out;
}

// Some cameras are less noisy than the gains tell: what differs more than their noise isn't merged.
TEST(RunBrivex, CleanCamerasMergeLess) {
    double noise[2];
    for (const int mode : {0, 515}) {
        Merge merge(alike(3));
        const RunSettings settings(mode);
        EXPECT_EQ(run_brivex(merge.MFArray, merge.shading, true, merge.setup, merge.output), ok);
        noise[mode == 515] = noise_between(merge.plane, merge.corrected(merge.burst.clean[0]), merge.burst.scene.dark);
    }
    EXPECT_GT(noise[1], 1.1 * noise[0]);
}

TEST(RunBrivex, TheMiddleExposureIsFusedInPlace) {
    Merge merge(alike(2));
    merge.MFArray[0].ispGain = 1;
    EXPECT_EQ(brivex_fuse_frames(merge.MFArray, true, merge.setup), ok);
    const cv::Rect& place = merge.burst.scene.texture;
    EXPECT_GT(psnr(merge.burst.frames[0], merge.burst.clean[0], place, 14),
              psnr(merge.taken, merge.burst.clean[0], place, 14) + 1.5);
    EXPECT_GT(merge.setup.croprect.left, 4);
}

TEST(RunBrivex, AFailureLeavesFrameAndCrop) {
    const struct { int frames; float sensor_gain; } cases[] = {{17, 16}, {2, 0}};
    for (const auto& c : cases)
        for (const bool module : {true, false}) {
            Merge merge(alike(2));
            merge.MFArray.resize(size_t(c.frames), merge.MFArray[1]);
            merge.MFArray[0].sensorGain = c.sensor_gain;
            EXPECT_EQ(module ? run_brivex(merge.MFArray, merge.shading, true, merge.setup, merge.output)
                             : brivex_fuse_frames(merge.MFArray, true, merge.setup), bad_argument);
            EXPECT_EQ(cv::norm(merge.burst.frames[0], merge.taken, cv::NORM_INF), 0);
            EXPECT_EQ(merge.MFArray[0].ispGain, 2);
            EXPECT_EQ(merge.setup.croprect.right, merge.taken.cols);
        }
}
