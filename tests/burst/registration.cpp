/*
 * Runs made-up bursts through registration and the merge and checks the reference, motion, valid
 * rectangle and status that come out. A tracker works in two stages: it is given the gray
 * reference and returns a function, which is then asked for the alignment of a frame. What
 * registration finds stays in the handle, where the merge picks it up, so most tests go through
 * Merge while one reads the handle directly. Failing allocations are set up through state in host
 * that outlives a single call, so a test that arms them affects what runs next.
 */
#include <gtest/gtest.h>

#include <random>

#include "burst/sharpest.h"
#include "merge.h"
#include "support/night_burst.h"

namespace {
// Black level and sensor gain have to agree with the constants in with_noise.
constexpr QHDRP_Params params = {.blackLevel = {1024, 1024, 1024, 1024}, .wbGain = {1.9f, 1, 1, 1.6f},
                                 .sensorGain = 16, .ispGain = 1};

// Knows how the burst was moved. The gray images are a quarter as large.
AlignGrayTo known_motion(const NightBurst& burst) {
    // The burst is held by reference and must outlive the tracker, while the gray size is copied
    // for the later calls.
    return [&burst](In8 reference, int) {
        return [&burst, size = reference.size()](Out8, int frame) {
            const cv::Matx23d& m = burst.motion[size_t(frame)];
            const Homography full = {{m(0, 0), m(0, 1), m(1, 0), m(1, 1)}, {m(0, 2), m(1, 2)}, {0, 0}};
            // The motion is known in pixels of the full frame and is wanted in gray ones, hence
            // the quarter. Frame 7 of a 256 wide gray image gives up columns 0 to 6 and 249 to
            // 255.
            return GrayAlignment{full.scaled(0.25), {frame, 0, size.width - frame, size.height}, 99};
        };
    };
}

struct Result {
    int status;
    cv::Mat1w merged;
    __tag_rect valid;
};
Result merge(NightBurst& burst, const AlignGrayTo& align_to, int reference = 0) {
    Merge merge = {.params = params, .reference = {reference}, .align_to = align_to};
    const cv::Mat1w merged = merge(burst.frames);
    // A failed registration comes first, because the merge carries on after it and may well report
    // 0.
    return {merge.registered ? merge.registered : merge.status, merged, merge.valid};
}

// As the sensor of the test burst has it at a gain of 16.
cv::Mat1w with_noise(const cv::Mat1w& clean, unsigned seed) {
    // One electron is about 27.3 levels, so read noise alone is some 68 levels in the black.
    constexpr double black = 1024, level_per_electron = (16383 - black) * 16 / 9000, read_noise = 2.5;
    std::mt19937 random(seed);
    std::normal_distribution<double> normal;
    // Copying a matrix shares its samples, so without the clone the noise would end up in the
    // clean frame too.
    cv::Mat1w noisy = clean.clone();
    for (uint16_t& sample : noisy) {
        // Samples below black would otherwise put a negative number under the root.
        const double electrons = std::max(sample - black, 0.0) / level_per_electron;
        const double noise = normal(random) * std::sqrt(electrons + read_noise * read_noise) * level_per_electron;
        // Without the clamp, noise beyond either end would not fit the 14 bit range, and a
        // negative value would not survive the conversion.
        sample = uint16_t(std::clamp(sample + noise, 0.0, 16383.0));
    }
    return noisy;
}
}

TEST(Registration, AHandHeldBurstIsMergedOntoItsReference) {
    NightBurst burst = shoot({.ev = std::vector<float>(8)});
    const Result result = merge(burst, known_motion(burst));
    EXPECT_EQ(result.status, 0);
    EXPECT_EQ(result.valid.left, 4 * 7);           // what frame 7 lacks
    EXPECT_EQ(result.valid.right, 1024 - 4 * 7);
    EXPECT_EQ(result.valid.bottom, 768);
    // Keeps clear of the 28 columns lost on either side.
    const cv::Rect inside(32, 32, 960, 704);
    // Averaging eight equally exposed frames with independent noise gains at most 10 * log10(8),
    // about 9 dB.
    const double gained = psnr(result.merged, burst.clean[0], inside, 14) -
                          psnr(burst.frames[0], burst.clean[0], inside, 14);
    EXPECT_GT(gained, 7);                          // whole cells move: edges keep a little of the difference
}

// The right half is black. A second attempt, in even tones, takes more than a few points to replace the first one.
TEST(Registration, GrayImagesHaveTheGainsInAndTheirMotionIsScaledUp) {
    // Gray sizes come out even: 750 / 4 gives 187 and then 186, 5000 / 8 gives 625 and then 624.
    // An ispGain of 0.25 is expected to give the same level as 1.
    const struct { int pattern, depth; cv::Size size, gray; float isp_gain; int level; } cases[] = {
        {QBP_RGGB, 14, {1000, 750}, {250, 186}, 1, 158}, {QBP_GRBG, 12, {5000, 4000}, {624, 500}, 1, 158},
        {QBP_GBRG, 10, {64, 64}, {16, 16}, 0.25f, 158}, {QBP_BGGR, 14, {64, 64}, {16, 16}, 1.5f, 211}};
    for (const auto& c : cases) {
        cv::Mat1w frame(c.size);
        QHDRP_Params gained = {.blackLevel = {}, .wbGain = {1, 1, 1, 1}, .sensorGain = 1, .ispGain = c.isp_gain};
        for (int32_t& black : gained.blackLevel) black = 1 << (c.depth - 4);
        // Gains go by site, not by colour, so the red site depends on the pattern. Doubling makes
        // red 200, equal to blue; on a green site the mean would differ.
        gained.wbGain[site_of(c.pattern, channel_r)] = 2;
        for (int y = 0; y < frame.rows; ++y)
            for (int x = 0; x < frame.cols; ++x) {
                constexpr int light[] = {100, 50, 50, 200};   // R, Gr, Gb, B
                frame(y, x) = uint16_t((64 + light[channel_at(c.pattern, 2 * (y & 1) + (x & 1))]) << (c.depth - 10));
            }
        const int scale = c.size.width / c.gray.width;
        // The edge falls on a border between gray pixels, for example at column 4 * 250 / 2 = 500,
        // so no gray pixel mixes both halves.
        frame.colRange(scale * c.gray.width / 2, frame.cols) = 1 << (c.depth - 4);
        KVIMOFFSCREEN image = {};
        convertRaw2Kvim(frame, &image, c.pattern, c.depth);
        HDRPHandle* handle = nullptr;
        QHDRP_HDRPLUS_Init(nullptr, QHDRP_conv_standard, &handle);
        QHDRP_SetParams(handle, gained);
        int attempt = 0;
        EXPECT_EQ(QHDRP_ProcessFrames_MT(handle, std::vector{image, image}, {}, [&](In8 gray, int) {
            EXPECT_EQ(gray.size(), c.gray);
            const int level = attempt++ ? 127 : c.level;
            for (int y = 0; y < gray.rows; ++y)
                for (int x = 0; x < gray.cols; ++x) EXPECT_EQ(gray(y, x), x < gray.cols / 2 ? level : 0);
            // The count is copied after it was raised, so the first attempt reports a motion of 6
            // and the second 12, with equal points. The first has to win.
            return [attempt](Out8, int) { return GrayAlignment{{.t = {6.0 * attempt, 0}}, {0, 0, 9, 9}, 9}; };
        }), 0);
        EXPECT_EQ(attempt, 2);
        // With a scale of 4, 6 gray pixels are 24 frame pixels, or 12 cells of two pixels.
        EXPECT_EQ(handle->transform[1](0, 2), 6 * scale / 2) << c.size;      // in cells
        EXPECT_EQ(handle->validRect.right, 9 * scale) << c.size;
        QHDRP_HDRPLUS_Uninit(handle);
    }
}

TEST(Registration, WhatItCannotDoIsAStatusAndLeavesFramesAsTheyLie) {
    NightBurst burst = shoot({.size = {64, 64}, .ev = std::vector<float>(17), .shift = 0, .rotation = 0});
    const auto whole = [](const Result& result) {
        return result.valid.left == 0 && result.valid.right == 64 && result.valid.bottom == 64;
    };
    const Result too_many = merge(burst, known_motion(burst));
    EXPECT_EQ(too_many.status, 2);
    EXPECT_TRUE(whole(too_many));
    // The frames do not move, so merging them unaligned still helps: 17 of them can gain about 12
    // dB. This shows that the merge went on after the refusal.
    EXPECT_GT(psnr(too_many.merged, burst.clean[0], {0, 0, 64, 64}, 14),
              psnr(burst.frames[0], burst.clean[0], {0, 0, 64, 64}, 14) + 10);
    burst.frames.resize(3);
    // With three frames left, 3 is just past the last index and -1 just before the first.
    EXPECT_EQ(merge(burst, known_motion(burst), 3).status, 2);
    EXPECT_EQ(merge(burst, known_motion(burst), -1).status, 2);
    // An empty function is an error, unlike a tracker that answers nullopt for a frame.
    EXPECT_EQ(merge(burst, [](In8, int) { return AlignGray(); }).status, 4);
    // An exception from the tracker must not reach the caller but turn into a status.
    const Result throwing = merge(burst, [](In8, int) {
        return [](Out8, int) -> std::optional<GrayAlignment> { throw std::bad_alloc(); };
    });
    EXPECT_EQ(throwing.status, 4);
    EXPECT_TRUE(whole(throwing));
    EXPECT_EQ(QHDRP_HDRPLUS_Uninit(nullptr), 4);

    NightBurst sliver = shoot({.size = {4, 300}, .ev = {0, 0}});   // no gray pixel across
    const Result as_it_lies = merge(sliver, known_motion(sliver));
    EXPECT_EQ(as_it_lies.status, 0);
    EXPECT_EQ(as_it_lies.valid.right, 4);
}

TEST(Registration, TheSharpestFrameBecomesTheReferenceOnRequest) {
    const cv::Mat1w clean = shoot({.size = {512, 384}, .ev = {0}}).clean[0], soft = blurred(clean, 1);
    // Different seeds keep the two soft frames from being identical.
    const cv::Mat1w sharp = with_noise(clean, 1), first = with_noise(soft, 2), second = with_noise(soft, 3);
    // The reference holds an index, whether to choose, and how many leading frames to consider. A
    // count of 9 for three frames is allowed, and with a count of 2 the sharp third frame is
    // passed over. Without the request the given index stands, even if that frame is softer.
    const struct { std::vector<cv::Mat1w> frames; QHDRP_Reference reference; int chosen; } cases[] = {
        {{sharp, first, second}, {1, true, 3}, 0}, {{first, sharp, second}, {0, true, 3}, 1},
        {{first, second, sharp}, {0, true, 9}, 2},
        {{first, sharp, sharp}, {0, true, 3}, 1},    // the first of equals
        {{first, first, sharp}, {1, true, 2}, 0}, {{first, sharp}, {1, true, 0}, 0},   // no candidate
        {{sharp, first}, {1, false, 3}, 1}};
    for (const auto& c : cases) {
        Merge merge = {.params = params, .reference = c.reference, .align_to = as_they_lie};
        merge(c.frames);
        EXPECT_EQ(merge.registered, 0);
        EXPECT_EQ(merge.refIndex, c.chosen) << &c - cases;
    }
}

TEST(Registration, SharpnessIsTheStrongestTwentiethOfTheMiddle) {
    cv::Mat1b gray(30, 30, uint8_t(0));              // 20 x 20 pixels count, and of their steps 20
    // Bright margins right beside the counted middle would dominate the score if their edges
    // leaked in.
    gray.rowRange(0, 5) = 255;
    gray.colRange(26, 30) = 255;
    EXPECT_EQ(QHDRP_SharpnessScore(gray), 0);
    gray(cv::Rect(0, 15, 26, 15)) = 3;               // 20 steps of 3
    gray(10, 10) = 50;                               // one of 100 and two of 50
    // The 20 strongest steps count: the spot supplies three, which leaves room for 17 of the 20
    // steps of 3. The sum is 251.
    EXPECT_EQ(QHDRP_SharpnessScore(gray), 100 + 2 * 50 + 17 * 3);
}

TEST(Registration, TheReferenceOutlastsAFailure) {
    const auto flat = [](int level) { return cv::Mat1w(32, 32, uint16_t(level)); };
    // The last frame is far brighter than the others, so the output tells which one served as the
    // reference. Falling back to frame 0 would give 2000.
    const std::vector frames = {flat(2000), flat(2000), flat(9000)};
    Merge no_tracker = {.reference = {2}, .align_to = [](In8, int) { return AlignGray(); }};
    EXPECT_TRUE(same(no_tracker(frames), frames[2]));
    EXPECT_EQ(no_tracker.registered, 4);

    // A choice is requested, but when it fails the given index 2 has to remain in force.
    Merge no_choice = {.reference = {2, true}, .align_to = as_they_lie};
    host::fail_allocation(2);                        // the one after the handle
    EXPECT_TRUE(same(no_choice(frames), frames[2]));
    EXPECT_EQ(no_choice.registered, 4);
}

TEST(Registration, EveryAllocationMayFail) {
    NightBurst burst = shoot({.size = {120, 100}, .ev = std::vector<float>(4)});
    // Taken once the burst exists, so later differences come from the merges alone.
    const int held = host::blocks_held();
    const Result good = merge(burst, known_motion(burst));
    // Starts the count afresh with no failure set; the same call after the merge returns how many
    // allocations it made.
    host::fail_allocation(0);
    merge(burst, known_motion(burst));
    const int allocations = host::fail_allocation(0);
    EXPECT_GT(allocations, 50);
    for (int n = 1; n <= allocations; ++n) {
        host::fail_allocation(n);
        const Result result = merge(burst, known_motion(burst));
        // A failure may be reported or absorbed, but a status of 0 promises exactly the
        // undisturbed picture.
        EXPECT_TRUE(result.status || cv::norm(result.merged, good.merged, cv::NORM_INF) == 0) << n;
        EXPECT_EQ(host::blocks_held(), held) << n;
    }
    // Disarms the failure so that it cannot strike a later test.
    host::fail_allocation(0);
}
