// What merging a burst of 12 megapixels costs, against copying its frames.
#include "bench.h"
#include "burst/burst.h"
#include "support/night_burst.h"

int main() {
    NightBurst burst = shoot({.size = {4000, 3000}, .ev = std::vector<float>(8), .moving_object = true});
    const VrlInputImages images = burst.images();
    const std::span frames(images.images, burst.frames.size());
    cv::Mat1w out(burst.options.size), copy(out.size());
    KVIMOFFSCREEN output = frames[0];
    output.pu8Plane[0] = out.data;

    QHDRP_Params params = {.blackLevel = {1024, 1024, 1024, 1024}, .wbGain = {1.9f, 1, 1, 1.6f}, .sensorGain = 16, .ispGain = 1};
    const auto copying = [&] {
        for (const cv::Mat1w& frame : burst.frames) frame.copyTo(copy);
    };
    const struct { const char* name; float gain; } guides[] = {{"merge, medians", 4}, {"merge, boxes of 3 x 3", 8}, {"merge, boxes of 5 x 5", 16}};
    for (const auto& guide : guides) {
        HDRPHandle* handle = nullptr;
        __tag_rect valid;
        params.sensorGain = guide.gain;
        QHDRP_HDRPLUS_Init(nullptr, &handle);
        QHDRP_SetParams(handle, params);
        compare(guide.name, [&] { QHDRP_RunHighDynamicRangePlusImage(handle, frames, 33, {1.5f, 0}, &output, nullptr, &valid); },
                "copying the frames", copying);
        QHDRP_HDRPLUS_Uninit(handle);
    }
}
