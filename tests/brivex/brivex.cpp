/*
 * Checks the merge of a raw burst through qm_brivex_run, and once its matching step alone. Shots
 * makes frames with known motion and noise, along with the parameter block that describes them. A
 * run puts its result into frame 0 and writes the crop, the count of frames used and the gains
 * back into the block. The tests compare frame 0 with shots.taken, its state before the run, or
 * with the clean frames.
 */
#include "brivex/brivex.h"

#include <cerrno>

#include <gtest/gtest.h>

#include "shots.h"

namespace {
// The number of threads isn't part of a run's parameters and would outlast the test. The
// destructor resets it with -1 even when an ASSERT leaves early.
struct Threads {   // while it lives
    explicit Threads(int n) { qm_brivex_set_num_threads(n); }
    ~Threads() { qm_brivex_set_num_threads(-1); }
};

bool same(const cv::Mat& a, const cv::Mat& b) { return cv::norm(a, b, cv::NORM_INF) == 0; }
}

TEST(Brivex, WithoutStepsTheFrameComesBack) {
    for (const int depth : {10, 12, 14})
        for (int pattern = 0; pattern < 4; ++pattern) {
            Shots shots({.count = 1, .size = {207, 146}, .pattern = pattern, .depth = depth});
            // In the order blue, green, red. With no step on, these gains have to cancel out
            // again, to within the 1 that rounding may cost.
            const float gains[] = {1.6f, 1, 1.9f};
            std::copy(gains, gains + 3, shots.md.wbbgr);
            shots.md.stepmask = 0;
            EXPECT_EQ(qm_brivex_run(&shots.md), 0);
            EXPECT_LE(cv::norm(shots.frames[0], shots.taken, cv::NORM_INF), 1) << depth << ' ' << pattern;
        }
}

// Red has twice the gain, so it clips at half of the full scale, and nothing else does. That shows which samples are
// taken for red.
TEST(Brivex, FindsTheColoursOfEveryPatternAndSize) {
    for (int pattern = 0; pattern < 4; ++pattern)
        for (int rest = 0; rest < 4; ++rest) {
            Shots shots({.count = 1, .size = {208 + rest, 211 - rest}, .pattern = pattern});
            cv::Mat1w& frame = shots.frames[0];
            frame.setTo(15000);
            shots.md.wbbgr[2] = 2;
            shots.md.stepmask = 0;
            EXPECT_EQ(qm_brivex_run(&shots.md), 0);
            const __tag_rect& crop = shots.md.croprect;
            EXPECT_GT(crop.right - crop.left, 180);
            // Half of the range above black, not half of white: a black of 1024 and a white of
            // 16383 would give 1024 + 15360 / 2 = 8704.
            const int red = site_of(pattern, channel_r), clipped = shots.black + (shots.white - shots.black + 1) / 2;
            for (int y = crop.top; y < crop.bottom; ++y)
                for (int x = crop.left; x < crop.right; ++x) {
                    // Counted from the corner of the frame and not of the crop, because the
                    // pattern starts there.
                    const int site = 2 * (y & 1) + (x & 1);
                    ASSERT_NEAR(frame(y, x), site == red ? clipped : 15000, 1)
                        << pattern << ' ' << rest << ' ' << y << ' ' << x;
                }
        }
}

TEST(Brivex, FiveFramesLowerTheNoise) {
    Shots still({.step = {-6, 4}});
    EXPECT_EQ(qm_brivex_run(&still.md), 0);
    // In decibels: the mean of five equal frames has a fifth of the noise variance, and 10 ·
    // log10(5) is 6.99.
    EXPECT_GT(still.gained(), 6.5);   // 7.0 is the limit
    Shots turning({.step = {-6, 4}, .turn = 0.15, .gain = 16});
    EXPECT_EQ(qm_brivex_run(&turning.md), 0);
    EXPECT_GT(turning.gained(), 3.5);
}

TEST(Brivex, MatchesNearlyEveryCellExactly) {
    const Shots shots({.step = {-6, 4}});
    qm_brivex_work work = shots.work();
    brivex_prepare(work);
    brivex_luminary(work);
    brivex_match(work);
    for (int i = 1; i < 5; ++i) {
        // The shifts count samples of the half-size planes. A step of (-6, 4) for each frame
        // becomes (-3, 2), so frame 4 has to lie at (-12, 8). Four cells along each border are
        // left out.
        const cv::Mat& shifts = work.matchgrid[size_t(i)];
        int right = 0, inside = 0;
        for (int r = 4; r < shifts.rows - 4; ++r)
            for (int c = 4; c < shifts.cols - 4; ++c, ++inside)
                right += shifts.at<cv::Point>(r, c) == cv::Point(-3 * i, 2 * i);
        EXPECT_GT(right, 0.95 * inside) << i;
    }
}

// Each frame but the first shows something in another colour.
TEST(Brivex, WhatMovesLeavesNoGhost) {
    for (const int spatial : {0, 1}) {
        Shots shots({.size = {520, 416}});
        shots.md.spatial = spatial;
        for (int i = 1; i < 5; ++i) {
            // One of four samples gets 1500 more, which raises the patch's mean by 375 in that
            // frame. A plain average of five frames would keep 75 of it, far more than the 10
            // allowed below.
            cv::Mat1w cell(2, 2, uint16_t(0));
            cell(row_of(i - 1), column_of(i - 1)) = 1500;
            shots.frames[size_t(i)](shots.patch(i)) += cv::repeat(cell, 32, 32);
        }
        EXPECT_EQ(qm_brivex_run(&shots.md), 0);
        for (int i = 1; i < 5; ++i) {
            const cv::Rect patch = shots.patch(i);
            EXPECT_NEAR(cv::mean(shots.frames[0](patch))[0], cv::mean(shots.clean[0](patch))[0], 10) << spatial << i;
        }
    }
}

TEST(Brivex, ThreadsDontChangeTheResult) {
    for (const int spatial : {0, 1}) {
        cv::Mat results[2];
        for (const int threads : {1, 7}) {
            const Threads while_here(threads);
            Shots shots({.count = 3, .size = {400, 300}, .step = {2, 2}});
            shots.md.spatial = spatial;
            EXPECT_EQ(qm_brivex_run(&shots.md), 0);
            results[threads == 1] = shots.frames[0].clone();
        }
        EXPECT_TRUE(same(results[0], results[1])) << spatial;
    }
}

// Only the first frame is matched then: the others must not be read.
TEST(Brivex, WhenTimeIsUpFewerFramesAreFused) {
    // One thread matches the frames in turn. With more, others could have been begun before the
    // time is found to be up.
    const Threads one(1);
    Shots shots({.step = {-6, 4}});
    shots.md.chktime = 0;
    EXPECT_EQ(qm_brivex_run(&shots.md), 0);
    EXPECT_EQ(shots.md.count, 2);
    EXPECT_GT(shots.gained(), 2.5);   // 3.0 is the limit
}

TEST(Brivex, FrameOneGetsACopyAndPixelsAroundTheCropStay) {
    Shots shots({.count = 3, .size = {407, 310}});
    cv::Mat1w wide(310, 450);   // another pitch than frame 0's
    shots.frames[1].copyTo(wide.colRange(0, 407));
    shots.md.input[1].pu8Plane[0] = wide.data;
    shots.md.input[1].i32Pitch[0] = int32_t(wide.step[0]);
    EXPECT_EQ(qm_brivex_run(&shots.md), 0);
    EXPECT_TRUE(same(wide.colRange(0, 407), shots.frames[0]));
    const __tag_rect& crop = shots.md.croprect;
    cv::Mat1w around = shots.frames[0].clone();
    // The crop and three pixels around it may change. Here they get their old samples back, in a
    // copy of the result, so any difference that remains from shots.taken lies further out.
    const cv::Rect used(crop.left - 3, crop.top - 3, crop.right - crop.left + 6, crop.bottom - crop.top + 6);
    shots.taken(used).copyTo(around(used));
    EXPECT_TRUE(same(around, shots.taken));
}

TEST(Brivex, RefusesBeforeItTouchesAFrame) {
    // Each entry spoils one thing in a block that is otherwise valid. The tiny case narrows both
    // frames, as unequal sizes would be refused for that reason alone. NAN is there because it
    // fails each comparison, so a test for gain <= 0 wouldn't stop it.
    const struct { const char* what; void (*change)(qm_brivex_param&); } cases[] = {
        {"no frame", [](qm_brivex_param& md) { md.count = 0; }},
        {"17 frames", [](qm_brivex_param& md) { md.count = 17; }},
        {"format", [](qm_brivex_param& md) { md.input[0].u32PixelArrayFormat = 1793; }},
        {"16 bits", [](qm_brivex_param& md) { md.input[0].u32PixelArrayFormat = 3361; }},
        {"tile 48", [](qm_brivex_param& md) { md.tilesize = 48; }},
        {"tile 8", [](qm_brivex_param& md) { md.tilesize = 8; }},
        {"tile 128", [](qm_brivex_param& md) { md.tilesize = 128; }},
        {"black", [](qm_brivex_param& md) { md.blacklevel[3] = -1; }},
        {"white", [](qm_brivex_param& md) { md.whitelevel[0] = 40000; }},
        {"sensor gain", [](qm_brivex_param& md) { md.sensorgain = 0; }},
        {"ISP gain", [](qm_brivex_param& md) { md.ispgain = NAN; }},
        {"white balance", [](qm_brivex_param& md) { md.wbbgr[1] = 0; }},
        {"noise", [](qm_brivex_param& md) { md.csvar = 0; }},
        {"sizes", [](qm_brivex_param& md) { md.input[1].i32Height -= 2; }},
        {"pitch", [](qm_brivex_param& md) { md.input[1].i32Pitch[0] = 100; }},
        {"no samples", [](qm_brivex_param& md) { md.input[1].pu8Plane[0] = nullptr; }},
        {"no more than 4 tiles", [](qm_brivex_param& md) { md.tilesize = 64; }},
        {"tiny", [](qm_brivex_param& md) { md.stepmask = 0; md.input[0].i32Width = md.input[1].i32Width = 17; }},
        {"lens grid", [](qm_brivex_param& md) { md.stepmask = 3; md.lsctable.i32Width = md.lsctable.i32Height = 3; }},
    };
    for (const auto& c : cases) {
        Shots shots({.count = 2, .size = {273, 273}});
        c.change(shots.md);
        // Calls that succeed don't clear errno, so an old value could pass for the new one.
        errno = 0;
        EXPECT_EQ(qm_brivex_run(&shots.md), 2) << c.what;
        EXPECT_EQ(errno, EINVAL) << c.what;
        EXPECT_TRUE(same(shots.frames[0], shots.taken)) << c.what;
        EXPECT_EQ(shots.md.croprect.right, 0) << c.what;
    }
    qm_brivex_param untouched;
    qm_brivex_initialize(&untouched);
    EXPECT_EQ(qm_brivex_run(&untouched), 2);
    qm_brivex_release(&untouched);
}

TEST(Brivex, CameraModesRaiseTheGain) {
    // The two gains are those expected after the run. Mode 4224 shows that their limits differ: at
    // 300 ispgain is still 1 while sensorgain is already 0.04, and only at 500 is ispgain 2.
    const struct { int mode; float lux, isp, sensor; } cases[] = {
        {4224, 500, 2, 0.04f}, {4224, 300, 1, 0.04f}, {4224, 99, 1, 4}, {4100, 600, 3, 4},
        {4100, 450, 1, 4}, {1164, 450, 1.5f, 4}, {1164, 99, 1, 4}, {515, 600, 1, 4}};
    for (const auto& c : cases) {
        Shots shots({.count = 1, .size = {64, 64}});
        shots.md.stepmask = 0;
        shots.md.cameramode = c.mode;
        shots.md.luxindex = c.lux;
        EXPECT_EQ(qm_brivex_run(&shots.md), 0);
        EXPECT_FLOAT_EQ(shots.md.ispgain, c.isp) << c.mode << ' ' << c.lux;
        EXPECT_FLOAT_EQ(shots.md.sensorgain, c.sensor) << c.mode << ' ' << c.lux;
    }
}

// Every allocation fails once: status 4, the frame stays, and nothing is lost.
TEST(Brivex, WithoutMemoryFrameZeroStays) {
    std::vector<char> memory(16 << 20);
    const MemMgrHandle manager = MMemMgrCreate(memory.data(), memory.size());
    int status = 4, failed = 0;
    // The starting 4 just lets the loop begin. The break skips the last ++failed, so failed ends
    // as the number of runs that failed. Each round makes new shots, and they are gone before the
    // manager is destroyed.
    for (; status; ++failed) {
        Shots shots({.count = 2, .size = {275, 275}}, manager);
        host::fail_allocation(failed + 1);
        status = qm_brivex_run(&shots.md);
        host::fail_allocation(0);
        EXPECT_EQ(host::blocks_held(manager), 0);
        if (status == 0) break;
        ASSERT_EQ(status, 4) << failed;
        ASSERT_TRUE(same(shots.frames[0], shots.taken)) << failed;
    }
    EXPECT_GT(failed, 5);
    MMemMgrDestroy(manager);
}
