// What a burst of six frames costs through the public calls: time, the most memory beside the caller's images, and what
// the handle keeps for the next one.
#include <cstdlib>

#include "bench.h"
#include "support/night_burst.h"

namespace {
void check(int status) {
    if (status) std::printf("Failed with %d.\n", status), std::exit(1);
}

struct Camera {
    explicit Camera(cv::Size size) {
        check(NOR_VRL_Init(&handle, 1, size.width, size.height) || NOR_VRL_PreProcess(handle));
    }
    Camera(const Camera&) = delete;
    ~Camera() { NOR_VRL_Uninit(&handle); }

    void take(NightBurst& burst, const cv::Mat1w& result) {
        VrlInputImages images = burst.images();
        for (int i = 0; i < images.frame_count; ++i) {
            images.frame_index = i;
            check(NOR_VRL_AddOneInputInfo(handle, &burst.info[size_t(i)], &images));
        }
        images.images[0].pu8Plane[0] = result.data;
        __tag_rect crop;
        check(NOR_VRL_Process(handle, nullptr, &images, nullptr, 0, &crop, nullptr, nullptr));
    }
    VrlContext* handle = nullptr;
};
}

int main() {
    for (const cv::Size size : {cv::Size(2000, 1500), cv::Size(4000, 3000)}) {
        NightBurst burst = shoot({.size = size});
        std::vector<cv::Mat1w> taken;
        for (const cv::Mat1w& frame : burst.frames) taken.push_back(frame.clone());
        const cv::Mat1w result(size, uint16_t(0));
        const auto copy_frames = [&] {                    // a burst writes to them
            for (size_t i = 0; i < taken.size(); ++i) taken[i].copyTo(burst.frames[i]);
        };
        Camera(size).take(burst, result);                 // afterwards the process has the threads and heaps it needs
        peak_memory();
        const double images = peak_memory();

        Camera camera(size);
        const std::string name = "burst, " + std::to_string(size.width) + " x " + std::to_string(size.height);
        compare(name.c_str(), [&] { copy_frames(), camera.take(burst, result); }, "copying the frames", copy_frames);
        const double most = peak_memory() - images, kept = peak_memory() - images;
        std::printf("%-44s %9.0f MB, %.0f MB between bursts\n", "    holding", most, kept);
    }
}
