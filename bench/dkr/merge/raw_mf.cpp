// What module 3 of the merge costs on five frames of 12 megapixels, against module 1: twice as much at most.
#include "bench.h"
#include "dkr/merge/merging.h"

int main() {
    Merge merge({.size = {4000, 3000}, .ev = {0, 0, 0, 0, 0}});
    std::vector<cv::Mat> taken;
    for (const cv::Mat& frame : merge.burst.frames) taken.push_back(frame.clone());

    // Both overwrite frames, so each turn gets them anew, outside its time.
    const auto time_of = [&](int module) {
        for (size_t i = 0; i < taken.size(); ++i) taken[i].copyTo(merge.burst.frames[i]);
        return fastest([&] {
            const int status = RAWMFDenoise(merge.MFArray, merge.shading, merge.setup, {}, merge.output, module);
            INVARIANT(status == ok);
        }, 1);
    };
    const auto compare_modules = [&](const char* name) {
        double own = time_of(3), other = time_of(1);
        for (int turn = 1; turn < 5; ++turn) {
            own = std::min(own, time_of(3));
            other = std::min(other, time_of(1));
        }
        std::printf("%-44s %9.2f ms = %7.2f x run_brivex (%.2f ms)\n", name, own, own / other, other);
    };

    peak_memory();
    const double before = peak_memory();
    time_of(3);
    std::printf("%-44s %9.0f MB\n", "run_raw_mf, memory beside the frames", peak_memory() - before);
    compare_modules("run_raw_mf, all cores");
    cv::setNumThreads(1);
    compare_modules("run_raw_mf, one core");
}
