// A burst with all that a module of the merge is handed.
//
//     Merge merge({.ev = {0, 0, 0}});
//     RAWMFDenoise(merge.MFArray, merge.shading, merge.setup, {}, merge.output, module);
#pragma once
#include "common/raw_format.h"
#include "dkr/merge/merge.h"
#include "support/night_burst.h"

struct Merge {
    explicit Merge(const ShootOptions& options) : burst(shoot(options)), gains(options.size) {
        for (size_t i = 0; i < burst.frames.size(); ++i) MFArray.push_back(burst.raw(i));
        taken = burst.frames[0].clone();
        setup.croprect = {0, 0, taken.cols, taken.rows};
        _tag_NOR_LenshadingTable lsc = burst.lens_shading();
        shading = gain_planes(gains[0], taken.size());
        lsc_rescale(lsc, shading, MFArray[0].bayer, MFArray[0].awbGain, 1);
        plane = cv::Mat1w(taken.size());
        convertRaw2Kvim(plane, &output, options.pattern, options.depth);
    }

    // What the run should come to, from a frame with or without noise.
    cv::Mat1w corrected(const cv::Mat1w& frame) {
        cv::Mat1w copy = frame.clone();
        _tag_RAWImage raw = burst.raw(0);
        raw.data = copy[0];
        apply_lsc_digitalgain(raw, shading);
        return copy;
    }

    NightBurst burst;
    cv::Mat1w gains, taken, plane;
    std::vector<_tag_RAWImage> MFArray;
    GainPlanes shading;
    TenebraInitParam setup = {};
    KVIMOFFSCREEN output = {};
};
