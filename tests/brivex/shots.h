// A textured burst in the library's record, ready for a run.
//
//     Shots shots({.count = 5, .step = {-6, 4}});
//     shots.md.stepmask = step_fusion;
//     EXPECT_EQ(qm_brivex_run(&shots.md), 0);
//     EXPECT_GT(shots.gained(), 6.5);
#pragma once
#include <opencv2/imgproc.hpp>

#include "brivex/brivex.h"
#include "brivex/work.h"
#include "common/raw_format.h"
#include "support/night_burst.h"
#include "support/textured_burst.h"

struct Shots : TexturedBurst {
    explicit Shots(const ShotOptions& options, MemMgrHandle memory = nullptr) : TexturedBurst(options) {
        md.memhandle = memory;
        // The settings below follow this call, so whatever it writes into those fields is replaced
        // by the values of the test.
        qm_brivex_initialize(&md);
        md.count = options.count;
        md.idxref = 0;
        md.stepmask = step_fusion;
        md.csvar = 1;
        md.sensorgain = options.gain;
        for (int c = 0; c < 4; ++c) {
            md.blacklevel[c] = black;
            md.whitelevel[c] = white;
        }
        // `md.count` keeps the number asked for even when it is larger than the record has room
        // for; just the descriptors stop at the limit.
        for (int i = 0; i < std::min(options.count, QM_BRIVEX_MaxInput); ++i)
            convertRaw2Kvim(frames[size_t(i)], &md.input[i], options.pattern, options.depth);
    }
    ~Shots() { qm_brivex_release(&md); }
    // A copy would release the same record a second time.
    Shots(const Shots&) = delete;

    // The frames on their way into the stages, which a run would call.
    qm_brivex_work work() const {
        qm_brivex_work work;
        work.tilesize = md.tilesize;
        work.csvar = md.csvar;
        work.bdlarge = md.bdlarge;
        work.rawiso = 100 * md.sensorgain;
        work.blacklevel = black;
        work.whitelevel = white;
        std::copy(md.wbbgr, md.wbbgr + 3, work.wbgain);
        // The stages get signed samples and whole blocks of 16: of 300 rows, 288 remain. The crop
        // starts at the origin, so the colour pattern keeps its phase.
        for (const cv::Mat& frame : frames)
            work.input.push_back(retyped(frame, CV_16SC1)({0, frame.rows & ~15}, {0, frame.cols & ~15}));
        return work;
    }

    qm_brivex_param md;
};
