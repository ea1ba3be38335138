/*
 * Merges made-up bursts with RAWMFDenoise and compares the result with a clean picture, a single
 * corrected frame or an earlier run. Each test goes through run_module_3 and finds the image in
 * merge.plane and, after a success, in the first frame too. A test that merges again after a
 * success must therefore put merge.taken back first. The dump path, log level and default
 * allocator belong to the whole process, so they are set just around the runs that need them.
 */
#include "dkr/merge/run_raw_mf.h"

#include <gtest/gtest.h>

#include "common/log.h"
#include "merging.h"
#include "support/data_folder.h"
#include "support/rows.h"
#include "support/run_settings.h"

namespace {
int run_module_3(Merge& merge) {
    return RAWMFDenoise(merge.MFArray, merge.shading, merge.setup, {}, merge.output, 3);
}
}

TEST(RunRawMf, MergesAHandHeldBurst) {
    Merge merge({.size = {1296, 1040}, .ev = {0, 0, 0, 0, 0}, .shift = 20});
    // A side that is already cropped further must survive: 30 stays, while the run moves the
    // others to 12, 1292 and 1036, the last two being 4 inside the frame.
    merge.setup.croprect.left = 30;
    ASSERT_EQ(run_module_3(merge), ok);
    const cv::Rect crop = as_rect(merge.setup.croprect);
    EXPECT_EQ(crop, cv::Rect(cv::Point(30, 12), cv::Point(1292, 1036)));
    const cv::Mat1w clean = merge.corrected(merge.burst.clean[0]), noisy = merge.corrected(merge.taken);
    EXPECT_GT(psnr(merge.plane, clean, crop, 14), psnr(noisy, clean, crop, 14) + 2);
    EXPECT_EQ(cv::norm(merge.plane, merge.burst.frames[0], cv::NORM_INF), 0);
}

TEST(RunRawMf, WhatTheFusionLeavesOutIsCorrectedToo) {
    Merge merge({.size = {330, 1048}, .pattern = QBP_GBRG, .ev = {0, 0}, .isp_gain = 2});
    // Set in both, because the corrected copy is what row 1047 is compared with below.
    merge.taken(1047, 5) = merge.burst.frames[0](1047, 5) = 0;   // far below black
    ASSERT_EQ(run_module_3(merge), ok);
    const cv::Mat1w alone = merge.corrected(merge.taken);
    for (const cv::Rect rest : {cv::Rect(0, 1040, 330, 8), cv::Rect(320, 0, 10, 1048)})
        EXPECT_LE(cv::norm(merge.plane(rest), alone(rest), cv::NORM_INF), 12) << rest;
    // Rows 1032 to 1039 are merged and the next eight are not. Gains missing on one side would
    // show as a step in brightness here.
    const double above = cv::mean(merge.plane.rowRange(1032, 1040))[0];
    EXPECT_NEAR(cv::mean(merge.plane.rowRange(1040, 1048))[0], above, 0.1 * above);
}

TEST(RunRawMf, DumpsAndTheOrderOfRowsChangeNothing) {
    Merge merge({.size = {640, 512}, .ev = {0, 0, 0}});
    const auto merged = [&] {
        // The run before left its result in this frame and would otherwise be merged into itself.
        merge.taken.copyTo(merge.burst.frames[0]);
        EXPECT_EQ(run_module_3(merge), ok);
        return merge.plane.clone();
    };
    const cv::Mat plain = merged();

    const DataFolder dumps("/data/dumps");
    const char* const usual_path = std::exchange(GlobalDumpPath, "/data/dumps");
    set_log_level(4);
    EXPECT_EQ(cv::norm(merged(), plain, cv::NORM_INF), 0);
    set_log_level(0);
    GlobalDumpPath = usual_path;
    // Without these files, the equal result above would say nothing about dumping.
    for (const char* name : {"gray_00.raw", "linear_gray_02.raw", "w_gray_0_ref.raw", "w_gray_2.raw"})
        EXPECT_TRUE(std::filesystem::exists(dumps.path / name)) << name;

    const ShuffledRows shuffled;
    EXPECT_EQ(cv::norm(merged(), plain, cv::NORM_INF), 0);
}

TEST(RunRawMf, AFailureLeavesFrameAndCrop) {
    // Both heights become odd in the second case, so that it isn't refused for unequal sizes
    // instead.
    const struct { const char* what; cv::Size size; void (*change)(Merge&); } cases[] = {
        {"too small for the tiles of a dark scene", {320, 256}, [](Merge& m) { m.MFArray[0].luxIndex = 451; }},
        {"an odd side", {320, 272}, [](Merge& m) { m.MFArray[0].height = m.MFArray[1].height = 271; }},
        {"unequal sizes", {320, 272}, [](Merge& m) { m.MFArray[1].width = 304; }},
        {"no gains for the last rows", {320, 280}, [](Merge& m) { for (Out16& plane : m.shading) --plane.rows; }},
    };
    for (const auto& c : cases) {
        Merge merge({.size = c.size, .ev = {0, 0}});
        c.change(merge);
        EXPECT_EQ(run_module_3(merge), bad_argument) << c.what;
        EXPECT_EQ(cv::norm(merge.burst.frames[0], merge.taken, cv::NORM_INF), 0) << c.what;
        EXPECT_EQ(as_rect(merge.setup.croprect), cv::Rect({}, c.size)) << c.what;
    }
}

// Each image that a run asks for is denied in turn.
TEST(RunRawMf, WithoutMemoryItLeavesFrameAndCrop) {
    struct Scarce : cv::MatAllocator {
        cv::UMatData* allocate(int dims, const int* sizes, int type, void* data, size_t* step, cv::AccessFlag access,
                               cv::UMatUsageFlags usage) const override {
            // Counts down before each image: with 2 granted, two pass and the third throws, as
            // does each one after it.
            if (left-- <= 0) throw std::bad_alloc();
            return cv::Mat::getStdAllocator()->allocate(dims, sizes, type, data, step, access, usage);
        }
        bool allocate(cv::UMatData*, cv::AccessFlag, cv::UMatUsageFlags) const override { return false; }
        void deallocate(cv::UMatData*) const override {}   // what the standard allocator gives goes back to it
        mutable std::atomic<int> left = 0;
    } scarce;

    Merge merge({.size = {160, 144}, .ev = {0, 0}});
    for (int granted = 0;; ++granted) {
        scarce.left = granted;
        cv::Mat::setDefaultAllocator(&scarce);
        const int status = run_module_3(merge);
        // Put back before the checks, which may need images of their own.
        cv::Mat::setDefaultAllocator(cv::Mat::getStdAllocator());
        // A run with nothing granted must fail. If it succeeded, its images wouldn't come from
        // this allocator and the test would prove nothing, so the assertion below stops it.
        if (status == ok && granted) break;
        ASSERT_EQ(status, no_memory) << granted;
        // The next round also relies on this, as it starts from the same frame without restoring
        // it.
        ASSERT_EQ(cv::norm(merge.burst.frames[0], merge.taken, cv::NORM_INF), 0) << granted;
        ASSERT_EQ(merge.setup.croprect.left, 0) << granted;
    }
}
