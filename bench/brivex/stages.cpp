// What the stages of a fusion cost on one core at 12 megapixels, against copying a frame.
#include "bench.h"
#include "brivex/brivex.h"
#include "brivex/work.h"
#include "support/night_burst.h"

int main() {
    const NightBurst burst = shoot({.size = {4000, 3000}, .ev = {0, 0, 0, 0, 0}});
    cv::Mat copy = burst.frames[0].clone();
    const auto copying = [&] { burst.frames[0].copyTo(copy); };
    const char* const copied = "copying a frame";

    // Memory that has been written to before: what the system takes for a page's first use isn't the library's time.
    std::vector<char> memory(size_t{400} << 20, 1);
    const MemMgrHandle manager = MMemMgrCreate(memory.data(), memory.size());
    qm_brivex_param md;
    md.memhandle = manager;
    qm_brivex_initialize(&md);
    qm_brivex_set_num_threads(1);

    qm_brivex_work work;
    work.tilesize = 32;
    work.csvar = 1;
    work.rawiso = 1600;
    work.blacklevel = 1024;
    work.whitelevel = 16383;
    for (float& gain : work.wbgain) gain = 1;
    for (const cv::Mat& frame : burst.frames)
        work.input.push_back(retyped(frame.clone(), CV_16SC1)({5, 2997}, {9, 3993}));
    brivex_prepare(work);
    brivex_luminary(work);
    work.idxref = 0;

    compare("four transforms", [&] { brivex_homography(work); }, copied, copying);
    compare("matching four frames", [&] { brivex_match(work); }, copied, copying);
    compare("matching and weighing them", [&] { brivex_match(work); brivex_weight(work); }, copied, copying);
    for (const int spatial : {1, 0}) {
        work.spatial = spatial;
        compare(spatial ? "fusing five frames" : "fusing five frames by frequency",
                [&] { brivex_fusion(work); }, copied, copying);
    }
    compare("the fused planes become a frame",
            [&] { brivex_summary(work); brivex_normalize(work); }, copied, copying, 1);
    work = {};
    qm_brivex_release(&md);
}
