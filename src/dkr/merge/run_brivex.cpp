/*
 * Merges frames with the brivex library, whose parameter block lives in a Brivex object from
 * initialisation to release. run_brivex fills the output's plane with brightened samples of frame
 * 0, runs the library, copies the valid part of its result over them and ends with finish_merge.
 * brivex_fuse_frames stops after the run.
 */
#include "dkr/merge/run_brivex.h"

#include <algorithm>

#include "brivex/brivex.h"
#include "common/check.h"
#include "common/log.h"
#include "common/raw_format.h"
#include "common/settings.h"
#include "dkr/camera_mode.h"
#include "dkr/merge/merge.h"

namespace {
// A run of the library, with what it is told of the frames.
class Brivex {
public:
    Brivex(const std::vector<_tag_RAWImage>& frames, bool spatial) {
        require(frames.size() <= size_t{QM_BRIVEX_MaxInput}, bad_argument);
        require(qm_brivex_initialize(&md) == ok, no_memory);
        qm_brivex_set_num_threads(-1);
        for (size_t i = 0; i < frames.size(); ++i)
            convertRaw2Kvim(samples(frames[i]), &md.input[i], frames[i].bayer, frames[i].bitDepth);
        const _tag_RAWImage& first = frames[0];
        md.count = int32_t(frames.size());
        md.idxref = 0;
        md.spatial = spatial;
        md.stepmask = step_fusion;
        md.ispgain = first.ispGain;
        md.sensorgain = first.sensorGain;
        md.shutter = first.shutter;
        md.luxindex = float(first.luxIndex);
        // The library takes blue first: {2, 1, 1.5} becomes {1.5, 1, 2}.
        std::reverse_copy(first.awbGain, first.awbGain + 3, md.wbbgr);
        std::ranges::copy(first.blackLevel, md.blacklevel);
        std::ranges::fill(md.whitelevel, (1 << first.bitDepth) - 1);
    }
    ~Brivex() { qm_brivex_release(&md); }
    // A copy would release the same library state a second time.
    Brivex(const Brivex&) = delete;

    // Narrows the crop to the result.
    int run(__tag_rect& crop) {
        // After a failure the crop stays as it was, since it is narrowed only below the check.
        const int status = qm_brivex_run(&md);
        if (status != ok) return status;
        narrow_to_inside(crop, md.croprect);
        return ok;
    }

    qm_brivex_param md;
};

// How much noise the library expects, and the tiles that go with it.
void tune(qm_brivex_param& md, float total_gain) {
    if (md.spatial && GlobalIspGain > 1.5f) md.tilesize = 64;
    md.csvar = 1;
    const CameraMode& mode = camera_mode(GlobalCameraMode);
    if (!(total_gain < mode.clean_total_gain)) return;
    md.sensorgain /= mode.clean_divisor;
    // Lies between 1.2 and 3.2: a total gain of 50 gives 0.5 + 1.2 = 1.7.
    if (mode.merges_more) md.csvar = std::clamp(total_gain / 100, 0.0f, 2.0f) + 1.2f;
}
}

int run_brivex(std::vector<_tag_RAWImage>& MFArray, const GainPlanes& shading, bool spatial, TenebraInitParam& setup,
               KVIMOFFSCREEN& output) {
    return guarded([&] {
        PerfTimer timer("run_brivex");
        const LibVersion version = qm_brivex_get_version();
        log_at(2, "Brivex Version: %s BuildDate: %s", version.version, version.build_date);

        _tag_RAWImage& frame = MFArray[0];
        const _tag_RAWImage merged = in_output(frame, output);
        {
            // The inner braces end the library's life before finish_merge, and on the early return
            // the destructor releases it too.
            Brivex library(MFArray, spatial);
            tune(library.md, frame.totalGain);
            perf_timer_step(&timer, "qm_brivex_initialize");
            // What the library leaves out lies outside the crop, but later stages blur across its edge.
            copy_brightened(frame, merged, frame.ispGain);
            // Must follow the brightened copy, since the result is afterwards read from frame 0's
            // own samples.
            const int status = library.run(setup.croprect);
            perf_timer_step(&timer, "qm_brivex_run");
            if (status != ok) return status;
            const cv::Rect inside = as_rect(library.md.croprect);
            samples(frame)(inside).copyTo(samples(merged)(inside));
        }
        perf_timer_step(&timer, "qm_brivex_release");
        finish_merge(frame, shading, output);
        log_at(2, "run_brivex out");
        // The early return gives an int, and the returns of a lambda must all deduce to the same
        // type.
        return int{ok};
    });
}

int brivex_fuse_frames(std::vector<_tag_RAWImage>& frames, bool spatial, TenebraInitParam& setup) {
    return guarded([&] {
        Brivex library(frames, spatial);
        // A fixed value takes the place of tune. Neither black level nor lens shading is taken out
        // here, and the ISP gain stays in the record.
        library.md.csvar = 2;
        return library.run(setup.croprect);
    });
}
