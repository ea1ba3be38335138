// Every switch of the library against memory that runs out and threads that don't start.
#include <gtest/gtest.h>

#include "merge.h"
#include "support/night_burst.h"
#include "support/threads.h"
#include "yuv_image.h"

namespace {
// Lets the first thing that the work asks for fail, then the second, and so on. The work then answers the status, or
// gets by without and has the same result. Returns how often it refused.
template <class Work> int sweep(int (*fail)(int), int status, Work&& work) {
    const int held = host::blocks_held(), running = threads_not_joined();
    fail(0);
    const auto [good_status, good] = work();
    const int asked = fail(0);
    EXPECT_EQ(good_status, 0);
    int refused = 0;
    for (int n = 1; n <= asked; ++n) {
        fail(n);
        const auto [answer, result] = work();
        refused += answer != 0;
        EXPECT_TRUE(answer ? answer == status : same(result, good)) << n << " answers " << answer;
        EXPECT_EQ(host::blocks_held(), held) << n;
        EXPECT_EQ(threads_not_joined(), running) << n;
    }
    fail(0);
    return refused;
}
}

TEST(Failures, ABayerBurstWithEverySwitchOn) {
    NightBurst burst = shoot({.size = {64, 48}, .ev = {0, 0, 0}, .shift = 0, .rotation = 0});
    burst.frames[0] = blurred(burst.frames[0], 2);
    const __tag_rect face = {8, 8, 48, 40};
    const QHDRP_FaceList faces = {1, &face};
    const auto work = [&] {
        Merge merge = {.run = {.strength = 1.5f, .faceList = &faces, .extraWorker = true}, .threadMode = QHDRP_staged,
                       .switches = {.tone_mapping = true}, .reference = {.sharpest = true}, .align_to = as_they_lie};
        const cv::Mat1w out = merge(burst.frames);
        return std::pair(merge.registered ? merge.registered : merge.status, out);
    };
    EXPECT_GT(sweep(host::fail_allocation, no_memory, work), 150);
    EXPECT_EQ(sweep(fail_thread, no_thread, work), 9);   // registration gets by without its pool
}

TEST(Failures, AnExtraFrame) {
    const YuvImage base(2050, flat_yuv(2050, {48, 32}, 50, 128, 128));
    const YuvImage extra(2050, flat_yuv(2050, {48, 32}, 60, 126, 130));
    const KVIMOFFSCREEN frames[] = {base, extra};
    const auto work = [&] {
        const YuvImage output(2050, flat_yuv(2050, {48, 32}, 0, 0, 0));
        Merge merge = {.switches = {.extra_frame = true}, .align_to = as_they_lie};
        merge(frames, output);
        cv::Mat both;
        cv::vconcat(output.planes, both);
        return std::pair(merge.registered ? merge.registered : merge.status, both);
    };
    EXPECT_GT(sweep(host::fail_allocation, no_memory, work), 60);
    EXPECT_EQ(sweep(fail_thread, no_thread, work), 0);
}
