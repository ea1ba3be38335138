/*
 * Merges made-up bursts with run_brivex or brivex_fuse_frames and compares the outcome with the
 * clean pictures behind them. A Merge carries the frames, gains, setup and output; a test changes
 * some of these, runs once, then reads the image, the first frame's gain and the crop. A refused
 * run has to leave the first frame, its gain and the crop as they were.
 */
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
    // Both pictures get the same correction, so the two psnr values differ only by the noise that
    // the merge took out.
    const cv::Mat1w clean = merge.corrected(merge.burst.clean[0]), noisy = merge.corrected(merge.taken);
    for (const cv::Rect& place : {merge.burst.scene.texture, merge.burst.scene.patches[2]}) {
        EXPECT_GT(psnr(merge.plane, clean, place, 14), psnr(noisy, clean, place, 14) + 3);
    }
    EXPECT_EQ(cv::norm(merge.plane, merge.burst.frames[0], cv::NORM_INF), 0);
    // alike() set 2; a merge that succeeds turns it into 1, and a refused one keeps 2.
    EXPECT_EQ(merge.MFArray[0].ispGain, 1);
    const __tag_rect& crop = merge.setup.croprect;
    EXPECT_GT(crop.left, 4);
    EXPECT_GT(crop.right - crop.left, 980);
    EXPECT_LT(crop.right, 1020);
    for (const cv::Rect& left_out : {cv::Rect(0, 0, 1024, 4), cv::Rect(1020, 0, 4, 768)})
        EXPECT_LE(cv::norm(merge.plane(left_out), noisy(left_out), cv::NORM_INF), 12) << left_out;
}

// Below a total gain, some cameras are less noisy than it tells: what differs more than their noise isn't merged.
TEST(RunBrivex, CleanCamerasMergeLess) {
    const auto merged = [](int mode, float total_gain) {           // of a difference of 40
        const cv::Mat3f dark(288 + 2 * scene_margin, 320 + 2 * scene_margin, cv::Vec3f::all(0.005f));
        Merge merge({.size = {320, 288}, .ev = {0, 0}, .noise = false, .picture = dark});
        merge.MFArray[0].totalGain = total_gain;
        // The frames have no noise, so the rise of the mean shows how much of the second one was
        // merged. Dividing by the usual rise cancels any common gain.
        merge.burst.frames[1] += 40;
        const RunSettings settings(mode);
        EXPECT_EQ(run_brivex(merge.MFArray, merge.shading, true, merge.setup, merge.output), ok);
        const cv::Rect inside = as_rect(merge.setup.croprect);
        return cv::mean(merge.plane(inside))[0] - cv::mean(merge.corrected(merge.taken)(inside))[0];
    };
    const double usual = merged(0, 1);
    const struct { int mode; float clean_below; double part; } cases[] = {
        {515, 60, 0.28}, {2324, 64, 0.34}, {2343, 60, 0.32}};
    for (const auto& [mode, clean_below, part] : cases) {
        EXPECT_NEAR(merged(mode, clean_below - 1) / usual, part, 0.03) << mode;
        // The limit itself no longer counts as clean: mode 515 merges 0.28 of the usual part at a
        // gain of 59, and all of it at 60.
        EXPECT_EQ(merged(mode, clean_below), usual) << mode;
    }
}

TEST(RunBrivex, TheMiddleExposureIsFusedInPlace) {
    Merge merge(alike(2));
    merge.MFArray[0].ispGain = 1;
    EXPECT_EQ(brivex_fuse_frames(merge.MFArray, true, merge.setup), ok);
    const cv::Rect& place = merge.burst.scene.texture;
    // Compared without correction, as this call takes no shading and writes its result into the
    // first frame.
    EXPECT_GT(psnr(merge.burst.frames[0], merge.burst.clean[0], place, 14),
              psnr(merge.taken, merge.burst.clean[0], place, 14) + 1.5);
    EXPECT_GT(merge.setup.croprect.left, 4);
}

TEST(RunBrivex, AFailureLeavesFrameAndCrop) {
    const struct { int frames; float sensor_gain; } cases[] = {{17, 16}, {2, 0}};
    for (const auto& c : cases)
        for (const bool module : {true, false}) {
            Merge merge(alike(2));
            // Repeats the second frame's description, so that seventeen frames need a burst of
            // only two.
            merge.MFArray.resize(size_t(c.frames), merge.MFArray[1]);
            merge.MFArray[0].sensorGain = c.sensor_gain;
            EXPECT_EQ(module ? run_brivex(merge.MFArray, merge.shading, true, merge.setup, merge.output)
                             : brivex_fuse_frames(merge.MFArray, true, merge.setup), bad_argument);
            EXPECT_EQ(cv::norm(merge.burst.frames[0], merge.taken, cv::NORM_INF), 0);
            EXPECT_EQ(merge.MFArray[0].ispGain, 2);
            EXPECT_EQ(merge.setup.croprect.right, merge.taken.cols);
        }
}
