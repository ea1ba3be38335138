/*
 * Runs the AI denoise alone through AiRun (construct, start, wait) and as a part of the whole
 * pipeline. The tests look at three things: that noise falls, that a frame or burst comes through
 * unchanged when the denoise fails or is left out, and that cancels and errors reach the returned
 * status. Pipeline and AiRun share the pipeline's state, so a run may not leave traces in it that
 * disturb the next.
 */
#include "dkr/ai_run.h"

#include <gtest/gtest.h>

#include <cstddef>
#include <thread>

#include "dkr/pipeline.h"
#include "support/opencl.h"
#include "support/photograph.h"
#include "support/threads.h"

namespace {
// Counts its calls in the caller's int and cancels at the second one alone, so the run is already
// under way when the cancel arrives.
int cancel_at_second(int32_t, void*, void* asked) { return ++*static_cast<int*>(asked) == 2 ? cancelled : ok; }

// Lets the driver's own thread go on, and cancels from any other. The driver looks for a reference in the third word.
struct CancelsBeside {
    const std::thread::id driver = std::this_thread::get_id();
    void* unused = nullptr;
    void* reference = nullptr;
    static int callback(int32_t, void*, void* caller) {
        return static_cast<CancelsBeside*>(caller)->driver == std::this_thread::get_id() ? ok : cancelled;
    }
};
// The order of the members matters: driver and unused fill the first two words, so that the third
// is the null reference. The assertion also fails where a thread id is not one word long.
static_assert(offsetof(CancelsBeside, reference) == 2 * sizeof(void*));

// A person, denoised on the GPU.
struct PersonOnGpu {
    int run(cv::Mat1w& result, int32_t rotation = 0) {
        const cv::Rect face = PhotographPlaces(burst.options.size).face;
        // The record holds left, top, right and bottom, not a width and height. The setup only
        // points to rect and rotation, which live as long as this call, so each run sets the faces
        // anew.
        __tag_rect rect = {face.x, face.y, face.br().x, face.br().y};
        pipeline.setup->faces = {1, &rect, &rotation};
        return pipeline.run(burst, result);
    }
    const NightBurst burst = shoot(photograph_at_night(1.0f / 2));
    // Takes its size from burst, which therefore has to be declared first.
    Pipeline pipeline{{.size = burst.options.size, .model = 33617, .use_hta = 0}};
};
}

TEST(AiRun, DenoisesOneFrameAfterAnother) {
    NEEDS_DENOISE();
    const Pipeline pipeline("");
    NightBurst burst = shoot({.size = {1200, 900}, .ev = {0, 0}, .shift = 0, .rotation = 0});
    // The denoise writes into the frame itself, so the noisy version must be copied beforehand.
    const cv::Mat1w before[] = {burst.frames[0].clone(), burst.frames[1].clone()};
    AiRun ai(nullptr, *pipeline.state, {}, burst.raw(0));
    for (size_t i = 0; i < 2; ++i) {
        // One AiRun serves both frames; each start is followed by its wait before the next.
        ai.start(burst.raw(i));
        EXPECT_EQ(ai.wait(), ok);
        const cv::Rect wall = burst.scene.patches[3];
        EXPECT_LT(noise_between(burst.frames[i], burst.clean[i], wall),
                  0.6 * noise_between(before[i], burst.clean[i], wall));
    }
}

// The three cases end in different statuses, but each has to leave every pixel as it was: a
// largest difference of 0 allows no half-written frame.
TEST(AiRun, LeavesTheFrameWhenItCannotDenoiseIt) {
    int asked = 0;
    const struct { const char* orders; int model; Cancel cancel; int status; } cases[] = {
        {"identity clear=0 fail=2", 3814, {}, -1},
        {"identity clear=0", 3814, {cancel_at_second, &asked}, cancelled},
        {"identity clear=0", -1, {}, ok},   // no network is asked for
    };
    for (const auto& c : cases) {
        const Pipeline pipeline(c.orders, c.model);
        NightBurst burst = shoot({.size = {1200, 900}, .ev = {0}});
        const cv::Mat1w before = burst.frames[0].clone();
        AiRun ai(nullptr, *pipeline.state, c.cancel, burst.raw(0));
        ai.start(burst.raw(0));
        EXPECT_EQ(ai.wait(), c.status);
        EXPECT_EQ(cv::norm(burst.frames[0], before, cv::NORM_INF), 0) << c.status;
    }
}

TEST(AiRun, ACancelledRunWithoutAThreadDoesNotCancelTheNextOne) {
    const Pipeline pipeline("identity");
    NightBurst burst = shoot({.size = {1200, 900}, .ev = {0}});
    {
        // This run answers every question with a cancel and is never waited for; leaving the block
        // destroys it before the next one is made.
        AiRun ai(nullptr, *pipeline.state, {[](int32_t, void*, void*) { return int{cancelled}; }}, burst.raw(0));
        fail_thread(1);
        ai.start(burst.raw(0));
        EXPECT_EQ(fail_thread(0), 1);
    }   // the driver has seen the cancel first
    // The failing allocation is set for the constructor alone and taken back before start. The run
    // must still end in ok and not in the cancel of the run before it.
    host::fail_allocation(1);
    AiRun next(nullptr, *pipeline.state, {}, burst.raw(0));
    host::fail_allocation(0);
    next.start(burst.raw(0));
    EXPECT_EQ(next.wait(), ok);
}

TEST(AiRun, ABurstComesOutWithLessNoise) {
    NEEDS_DENOISE();
    const NightBurst burst = shoot({.size = {1200, 900}});
    cv::Mat1w plain, denoised;
    EXPECT_EQ(Pipeline("identity").run(burst, plain), ok);
    EXPECT_EQ(Pipeline("").run(burst, denoised), ok);
    for (const size_t i : {1, 2, 3}) {
        const cv::Rect wall = burst.scene.patches[i];
        EXPECT_LT(grain(denoised, wall), 0.8 * grain(plain, wall)) << i;
    }
}

// The thread that makes caller is also the one that calls run, so it is told ok each time. The
// cancelled status can thus come only from an answer given to another thread.
TEST(AiRun, ACancelThatOnlyItsWorkerSeesEndsTheRun) {
    CancelsBeside caller;
    cv::Mat1w result;
    EXPECT_EQ(Pipeline("identity").run(shoot({.size = {1200, 900}}), result, {CancelsBeside::callback, &caller}),
              cancelled);
}

TEST(AiRun, ABurstGoesOnWithoutIt) {
    std::vector<char> block(4 << 20);   // holds the lens shading of a frame, but not the AI denoise's image too
    const MemMgrHandle memory = MMemMgrCreate(block.data(), block.size());
    const NightBurst burst = shoot({.size = {1200, 900}});
    cv::Mat1w plain, result;
    EXPECT_EQ(Pipeline("", -1).run(burst, plain), ok);
    EXPECT_EQ(Pipeline("").run(burst, result, {}, memory), ok);
    // With too little memory the burst has to come out exactly as it does without a network, not
    // merely similar. The block must outlive the manager that works in it.
    EXPECT_EQ(cv::norm(plain, result, cv::NORM_INF), 0);
    EXPECT_EQ(Pipeline("identity fail=1").run(burst, result), ok);
    MMemMgrDestroy(memory);
}

TEST(AiRun, GivesTheSameBitsOnTheGpuEachTime) {
    NEEDS_OPENCL();
    PersonOnGpu person;
    cv::Mat1w first, again;
    ASSERT_EQ(person.run(first), ok);
    for (int i = 1; i < 10; ++i) {
        ASSERT_EQ(person.run(again), ok);
        EXPECT_EQ(cv::norm(first, again, cv::NORM_INF), 0) << i;
    }
    // Shows that the comparison above can tell results apart: another work mode has to change at
    // least one pixel.
    person.pipeline.setup->ai_workmode = 0;
    ASSERT_EQ(person.run(again), ok);
    EXPECT_GT(cv::norm(first, again, cv::NORM_INF), 0);
}

TEST(AiRun, AFailedReleaseShowsInTheStatusOfAFailedMask) {
    NEEDS_OPENCL();
    constexpr int no_right_angle = 45, out_of_resources = -5;
    PersonOnGpu person;
    cv::Mat1w result;
    for (int i = 0; i < 2; ++i) {   // the first run makes calls that no later one makes
        test_opencl::fail_call(0);
        EXPECT_EQ(person.run(result, no_right_angle), bad_argument);
    }
    // The inner call returns how many calls the second run made and the outer one makes the call
    // of that number fail, the last one of the third run. That is why the count starts again
    // before each run.
    test_opencl::fail_call(test_opencl::fail_call(0));
    // Both errors are combined bit by bit. In -5 only bit 2 is clear, so the result is -5 or -1,
    // whatever the other status adds.
    EXPECT_EQ(person.run(result, no_right_angle), bad_argument | out_of_resources);
    test_opencl::fail_call(0);
}
