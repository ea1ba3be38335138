/*
 * Sends frames of raw samples through the denoiser on the neural runtime and checks what comes
 * back in the same memory. With the "identity" network the right answer is known to within 2
 * codes, and its orders can also clear a channel or make a run fail. The tests that need the real
 * networks judge them by noise removed, seams, brightness and rings. A Denoiser is created and set
 * up when it's constructed, which leaves the statuses `created` and `prepared`; run() then
 * overwrites its frame, hence the many clones. A run that fails or is cancelled has to leave the
 * frame as it was.
 */
#include "ai/ai.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>

#include <opencv2/imgproc.hpp>

#include "ai/denoiser.h"
#include "common/check.h"
#include "support/needs_denoise.h"
#include "support/night_burst.h"
#include "support/property.h"

TEST(AIDenoise, AnIdentityNetworkReturnsTheFrame) {
    // A tile is 1088 samples on a side. The sizes are many tiles, less than one, just over one,
    // exactly one, and a strip that is narrow but two tiles high or more.
    const cv::Size sizes[] = {{4000, 3000}, {1000, 800}, {1090, 1100}, {1088, 1088}, {200, 2200}};
    for (const cv::Size size : sizes) {
        const cv::Mat1w frame = random_frame(size);
        for (int bayer = ai_bggr; bayer <= ai_quad_gbrg; ++bayer) {
            // A quad pattern repeats after 4 samples, so a width of 1090 can't hold it. Of the
            // other sizes, the one 4000 wide is passed over as well.
            if (bayer > ai_gbrg && (size.width % 4 || size.width > 2000)) continue;
            Denoiser denoiser(params(size, bayer), "identity");
            cv::Mat1w denoised = frame.clone();
            ASSERT_EQ(denoiser.run(denoised), 0);
            EXPECT_LE(largest_difference(denoised, frame), 2) << size << ' ' << bayer;
        }
    }
}

TEST(AIDenoise, TheNetworkSeesRedFirst) {
    for (const int side : {1, 2})   // of one colour, in samples
        for (int pattern = 0; pattern < 4; ++pattern)
            for (const cv::Size size : {cv::Size(1000, 800), cv::Size(1092, 1100)}) {
                const int bayer = bayer_codes[pattern] + (side == 2 ? ai_quad_bggr : ai_bggr);
                Denoiser denoiser(params(size, bayer), "identity clear=0");
                // No sample is below 1000, so a colour that was cleared stands out clearly from
                // one that wasn't.
                const cv::Mat1w frame = random_frame(size) * 0.9 + 1000;
                cv::Mat1w denoised = frame.clone();
                ASSERT_EQ(denoiser.run(denoised), 0);
                EXPECT_LE(largest_difference(denoised, without_red(frame, bayer)), 2) << side << ' ' << pattern;
            }
}

TEST(AIDenoise, TakesTheNoiseOutInEveryPattern) {
    NEEDS_DENOISE();
    constexpr int black = 1024;
    for (int pattern = 0; pattern < 4; ++pattern) {
        const NightBurst burst = shoot({.pattern = pattern, .ev = {0}, .sensor_gain = 48, .shading = false});
        // Subtraction of 16-bit matrices stops at 0, so noise that reaches below black is cut off
        // before the network sees it.
        const cv::Mat1w noisy = burst.frames[0] - black, clean = burst.clean[0] - black;
        cv::Mat1w denoised = noisy.clone();
        ASSERT_EQ(Denoiser(params(noisy.size(), bayer_codes[pattern])).run(denoised), 0);
        // Both figures are taken against the same clean frame: from 30 dB to 39 dB would be a gain
        // of 9, which passes.
        const double gained = decibels(denoised, clean) - decibels(noisy, clean);
        RecordProperty("gained_dB_" + std::to_string(pattern), std::to_string(gained));
        EXPECT_GT(gained, 8) << pattern;
    }
}

TEST(AIDenoise, TilesLeaveNoSeams) {
    NEEDS_DENOISE();
    const cv::Mat1w noisy = shoot({.size = {1600, 1200}, .ev = {0}, .sensor_gain = 48}).frames[0] - 1024;
    cv::Mat1w denoised = noisy.clone();
    ASSERT_EQ(Denoiser(params(noisy.size())).run(denoised), 0);

    // A part that holds the seams of the frame lies within a single tile when it's denoised by itself.
    const cv::Rect part(304, 96, 1088, 1088);
    // Both offsets of the part are even, so its pattern starts with the same colour as the whole
    // frame's. The clone keeps the run from writing into `noisy`.
    cv::Mat1w alone = noisy(part).clone();
    ASSERT_EQ(Denoiser(params(alone.size())).run(alone), 0);
    constexpr int reach = 32;   // samples
    // Near its border the part has other surroundings than the same samples have in the frame.
    // With 32 left out on each side, 1024 x 1024 samples remain, and these must agree exactly.
    const cv::Rect inside(reach, reach, part.width - 2 * reach, part.height - 2 * reach);
    EXPECT_EQ(largest_difference(alone(inside), denoised(part)(inside)), 0);
}

TEST(AIDenoise, EveryNetworkKeepsTheLightOfAFlatFrame) {
    NEEDS_DENOISE();
    AIDenoiseParam param = params({1088, 1088});   // one tile: the network sees all four borders
    for (const int model : {3814, 33617}) {
        param.iModelindex = model;
        Denoiser denoiser(param);
        for (const double light : {0.0, 0.002, 0.02, 0.2, 1.0}) {
            const cv::Mat1w flat(param.height, param.width, cv::saturate_cast<uint16_t>(light * 16383));
            cv::Mat1w frame = flat.clone();
            ASSERT_EQ(denoiser.run(frame), 0);
            // Two percent of the light, but no less than 2 codes. For light 0.002, which is code
            // 33, that gives 2; for full light, 16383, about 328.
            EXPECT_LE(largest_difference(frame, flat), std::max(0.02 * flat(0, 0), 2.0)) << model << ' ' << light;
        }
    }
}

TEST(AIDenoise, AClippedLampGetsNoRing) {
    NEEDS_DENOISE();
    cv::Mat1w frame = cv::Mat1w::zeros(800, 1000);
    // `outside` starts full and loses each lamp with a margin of 2; `inside` starts empty and
    // gains each lamp less 2. The edge itself, where a change is to be expected, is thus in
    // neither mask.
    cv::Mat1b outside(frame.size(), 1), inside = cv::Mat1b::zeros(frame.size());
    const struct { cv::Point centre; int radius; } lamps[] = {{{101, 90}, 3}, {{300, 203}, 12}, {{642, 505}, 100}};
    for (const auto& [centre, radius] : lamps) {
        cv::circle(frame, centre, radius, 16383, cv::FILLED);
        cv::circle(outside, centre, radius + 2, 0, cv::FILLED);
        cv::circle(inside, centre, radius - 2, 1, cv::FILLED);
    }
    const cv::Mat1w before = frame.clone();
    ASSERT_EQ(Denoiser(params(frame.size())).run(frame), 0);
    // The surroundings were black, so a ring would show here as light of more than 10 codes.
    EXPECT_LE(cv::norm(frame, before, cv::NORM_INF, outside), 10);
    EXPECT_LE(cv::norm(frame, before, cv::NORM_INF, inside), 0.1 * 16383);
}

TEST(AIDenoise, AFineGrainIsAddedOnRequest) {
    AIDenoiseParam param = params({1088, 1088});
    param.iAdd_noise = 1;
    const cv::Mat1w flat(1088, 1088, uint16_t(3000));
    cv::Mat1w frame = flat.clone();
    ASSERT_EQ(Denoiser(param, "identity").run(frame), 0);
    cv::Scalar mean, deviation;
    cv::meanStdDev(displayed(frame) - displayed(flat), mean, deviation);
    EXPECT_NEAR(mean[0], 0, 1e-4);
    // The deviation must lie between 0.0028 and 0.0032, so a grain that is missing or applied
    // twice fails, while the mean may hardly move.
    EXPECT_NEAR(deviation[0], 0.003, 2e-4);
}

TEST(AIDenoise, AFailedRunLeavesTheFrame) {
    const cv::Mat1w frame = random_frame({4000, 3000}, 65536);   // beyond 14 bits too
    Denoiser denoiser(params(frame.size(), ai_bggr), "identity fail=7");
    cv::Mat1w denoised = frame.clone();
    EXPECT_EQ(denoiser.run(denoised), -1);
    EXPECT_EQ(largest_difference(denoised, frame), 0);
    EXPECT_EQ(denoiser.run(denoised), 0);   // the network is still of use
    // Samples above 16383 can't come back from a depth of 14 bits, so a finished run must change
    // this frame. That tells it from one that quietly did nothing.
    EXPECT_GT(largest_difference(denoised, frame), 0);
}

TEST(AIDenoise, CanBeCancelledAtAnyTile) {
    // Counts how often it's asked and how many threads are inside it at one time. A value of 1 in
    // `together` means that the denoiser's calls didn't overlap.
    struct Caller {
        int cancels_at;
        std::atomic<int> asked = 0, inside = 0, together = 0;
        static int callback(int32_t, void*, void* data) {
            auto& caller = *static_cast<Caller*>(data);
            caller.together = std::max(caller.together.load(), ++caller.inside);
            const int answer = ++caller.asked == caller.cancels_at ? cancelled : ok;
            --caller.inside;
            return answer;
        }
    };
    const cv::Mat1w frame = random_frame({1600, 1200});
    Denoiser denoiser(params(frame.size(), ai_grbg), "identity");
    for (const int cancels_at : {1, 2, 3, 4, 5}) {   // there are four tiles
        Caller caller{cancels_at};
        cv::Mat1w denoised = frame.clone();
        // With 5 the answer to cancel never comes, since the callback is asked once for each of
        // the four tiles. With 4, the tiles before the last may be finished, and still nothing of
        // them may reach the frame.
        EXPECT_EQ(denoiser.run(denoised, Caller::callback, &caller), cancels_at <= 4 ? cancelled : ok);
        EXPECT_EQ(caller.asked, std::min(cancels_at, 4));
        EXPECT_EQ(caller.together, 1);
        EXPECT_LE(largest_difference(denoised, frame), cancels_at <= 4 ? 0 : 2) << cancels_at;
    }
}

TEST(AIDenoise, RefusesWhatItCannotRun) {
    // 3814 is refused with use_hta 0 and accepted with 2, while 3361 is refused with either. The
    // last two rows differ in the orders alone, so 1001 comes from the runtime's refusal.
    const struct { int model, use_hta; const char* orders; int status; } networks[] = {
        {3361, 0, "", bad_argument}, {3814, 0, "", bad_argument}, {3361, 2, "", bad_argument},
        {11, 1, "", bad_argument},   {3814, 2, "refuse", 1001},   {3814, 2, "", ok},
    };
    for (const auto& network : networks) {
        AIDenoiseParam param = params({1000, 800});
        param.iModelindex = network.model;
        param.iUse_hta = network.use_hta;
        EXPECT_EQ(Denoiser(param, network.orders).created, network.status) << network.model;
    }

    cv::Mat1w frame = random_frame({1200, 1200}), before = frame.clone();
    Denoiser denoiser(params({1000, 800}), "identity");
    // An odd width, an odd height, two even sizes that differ from the one set up, an empty size
    // and a negative one. None reaches beyond the frame of 1200 x 1200.
    const cv::Size sizes[] = {{1001, 800}, {1000, 801}, {800, 1000}, {1002, 800}, {0, 0}, {-2, -2}};
    for (const cv::Size size : sizes) {
        denoiser.param = params(size);
        EXPECT_EQ(denoiser.run(frame), bad_argument) << size;
    }
    EXPECT_EQ(Denoiser(params({1001, 800})).prepared, bad_argument);
    denoiser.param = params({1000, 800});
    AIDenoise_GPUPrePostUninit(nullptr, denoiser.handle, &denoiser.param);
    EXPECT_EQ(denoiser.run(frame), not_set_up);
    // Without a handle, both processing and release answer ok and do nothing.
    EXPECT_EQ(AIDenoise_Process(nullptr, &denoiser.param, frame.ptr<uint16_t>(), nullptr, nullptr), ok);
    EXPECT_EQ(AIDenoise_Uninit(nullptr, nullptr), ok);
    EXPECT_EQ(largest_difference(frame, before), 0);
}

TEST(AIDenoise, AFailedAllocationLeavesNothingBehind) {
    const int held = host::blocks_held();
    cv::Mat1w frame = random_frame({1000, 800});
    const AIDenoiseParam param = params(frame.size());
    int failed = 0;
    // In round n the nth allocation fails. fail_allocation(0) disarms this and tells how many were
    // made: if a whole life takes 40, round 41 passes undisturbed and is the last.
    for (int n = 1;; ++n) {
        host::fail_allocation(n);
        // The frame carries over from round to round and may drift by 2 codes in each, so it's
        // compared with its state at the start of the round.
        const cv::Mat1w before = frame.clone();
        {
            // The inner block ends the denoiser's life before the held blocks are counted.
            Denoiser denoiser(param, "identity");
            const int status = denoiser.created || denoiser.prepared ? 0 : denoiser.run(frame);
            EXPECT_LE(largest_difference(frame, before), status ? 0 : 2);
            failed += denoiser.created || denoiser.prepared || status;
        }
        EXPECT_EQ(host::blocks_held(), held);
        if (host::fail_allocation(0) < n) break;
    }
    // A sweep in which hardly anything failed would prove nothing.
    EXPECT_GE(failed, 10);
}

TEST(AIDenoise, OneToFourInstancesShareTheTiles) {
    const Property orders("neuron_orders", "identity clear=0");
    const cv::Mat1w frame = random_frame({1200, 1100});
    const AIDenoiseParam param = params(frame.size());
    for (const uint32_t instances : {0, 1, 3, 4, 5}) {
        const bool possible = instances >= 1 && instances <= 4;
        // It has no value yet, and the calls below use it even after a refusal, so InitNet has to
        // set it in both cases.
        AIDenoiseHandle* handle;
        cv::Mat1w denoised = frame.clone();
        EXPECT_EQ(AIDenoise_InitNet(&handle, &param, instances), possible ? ok : bad_argument);
        EXPECT_EQ(AIDenoise_GPUPrePostInit(nullptr, handle, &param), possible ? ok : not_set_up);
        AIDenoise_Process(handle, &param, denoised.ptr<uint16_t>(), nullptr, nullptr);
        EXPECT_LE(largest_difference(denoised, possible ? without_red(frame, ai_rggb) : frame), 2) << instances;
        AIDenoise_Uninit(handle, &param);
    }
}
