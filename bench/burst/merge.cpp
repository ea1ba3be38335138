// What merging a burst of 12 megapixels costs, against copying its frames, and what its options add.
#include <sched.h>

#include "bench.h"
#include "burst/burst.h"
#include "support/night_burst.h"

namespace {
// Threads that start from now on inherit it.
void stay_on_one_core() {
    // OpenCV's own pool is cut to one thread here; the affinity set below holds for threads that
    // don't come from that pool.
    cv::setNumThreads(1);
    cpu_set_t cores;
    CPU_ZERO(&cores);
    CPU_SET(sched_getcpu(), &cores);
    // Pid 0 means the calling thread. Threads that are already running keep the cores they had.
    sched_setaffinity(0, sizeof cores, &cores);
}
}

int main() {
    NightBurst burst = shoot({.size = {4000, 3000}, .ev = std::vector<float>(8), .moving_object = true});
    const VrlInputImages images = burst.images();
    const std::span frames(images.images, burst.frames.size());
    cv::Mat1w out(burst.options.size), copy(out.size());
    // A copy of the first frame's description with the plane pointer replaced, so the result has
    // the frames' layout but lands in out, and no input is overwritten.
    KVIMOFFSCREEN output = frames[0];
    output.pu8Plane[0] = out.data;

    QHDRP_Params params = {.blackLevel = {1024, 1024, 1024, 1024}, .wbGain = {1.9f, 1, 1, 1.6f},
                           .sensorGain = 16, .ispGain = 1};
    const auto copying = [&] {
        for (const cv::Mat1w& frame : burst.frames) frame.copyTo(copy);
    };
    // Each turn makes and releases its own handle, so the set-up counts in the time. params is
    // captured by reference: the gain that the loop below sets reaches the next merge.
    const auto merge = [&](int mode, QHDRP_Switches switches) {
        HDRPHandle* handle = nullptr;
        QHDRP_RunParams run = {.strength = 1.5f};
        __tag_rect valid;
        QHDRP_HDRPLUS_Init(nullptr, QHDRP_conv_standard, &handle);
        QHDRP_SetThreadMode(handle, mode);
        QHDRP_SetParams(handle, params);
        QHDRP_RunHighDynamicRangePlusImage(handle, frames, switches, 33, run, &output, nullptr, &valid);
        QHDRP_HDRPLUS_Uninit(handle);
    };
    const auto plain = [&] { merge(QHDRP_single_pass, {}); };
    const struct { const char* name; float gain; } guides[] = {
        {"merge, medians", 4}, {"merge, boxes of 3 x 3", 8}, {"merge, boxes of 5 x 5", 16}};
    for (const auto& guide : guides) {
        params.sensorGain = guide.gain;
        compare(guide.name, plain, "copying the frames", copying);
    }

    // Nothing undoes the pinning, so these rows come after the ones on all cores. They run with a
    // sensorGain of 16, which the loop left behind.
    stay_on_one_core();
    compare("staged merge, one core", [&] { merge(QHDRP_staged, {}); }, "the plain merge", plain);
    compare("merge and tone mapping, one core", [&] { merge(QHDRP_single_pass, {.tone_mapping = true}); },
            "the plain merge", plain);
}
