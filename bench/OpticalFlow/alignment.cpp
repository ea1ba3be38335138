// What it costs to align the small gray images of a 12-megapixel burst, on one core, against copying one of them.
#include <opencv2/imgproc.hpp>

#include "OpticalFlow/OpticalFlow.h"
#include "bench.h"
#include "support/night_burst.h"

int main() {
    cv::setNumThreads(1);
    const NightBurst burst = shoot({.size = {4000, 3000}, .ev = {0, 0}});
    cv::Mat1b gray[2], work, copy;
    for (int i = 0; i < 2; ++i) {
        cv::Mat small;
        cv::resize(burst.frames[i], small, {1000, 750}, 0, 0, cv::INTER_AREA);
        small.convertTo(gray[i], CV_8U, 1 / 24.0, -1024 / 24.0);
    }
    const auto copying = [&] { gray[0].copyTo(copy); };
    const char* const copied = "copying the image";

    std::vector<uint8_t> working_memory(64 << 20);   // as the pipeline has: no page of it is new
    const MemMgrHandle manager = MMemMgrCreate(working_memory.data(), working_memory.size());
    const auto tracker = initTracker(manager, gray[0], 8);
    compare("set-up for 8 frames of 1000 x 750", [&] { initTracker(manager, gray[0], 8); }, copied, copying, 50);
    int slot = 0;
    compare("each frame", [&] {
        gray[1].copyTo(work);
        alignGray(tracker.get(), slot++ % 8, work, gray[0]);
    }, copied, copying, 50);
    std::printf("%d corners, %zu pairs\n", tracker->pointCount(), getValidTrackPairs(*tracker, 0).size());
}
