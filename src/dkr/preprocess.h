// Sorts a burst: the frames that are merged, and one frame of each exposure for the fusion afterwards.
//
//     BurstFrames burst{.input = frames, .working = frames};
//     int status = preprocess(state, burst, setup, &effect, cancel);
//     burst.MFArray      // the brightest exposure
//     burst.HDRArray     // from the darkest exposure to the brightest one
//
// A burst needs three exposure levels, more than 0.25 EV apart, and two frames or more at the brightest; for the linear
// fusion two levels do. Of three, the darkest keeps only one frame. Afterwards all samples have 14 bits.
#pragma once
#include <vector>

#include "dkr/tuning.h"

constexpr int working_bits = 14, working_most = (1 << working_bits) - 1;

struct BurstFrames {
    // Everything is aligned to it. The merge leaves its result there; HDRArray ends with a copy as it was taken.
    _tag_RAWImage& reference() { return MFArray[0]; }

    const std::vector<_tag_RAWImage>& input;   // as the caller added them
    std::vector<_tag_RAWImage> working;        // in ascending order of exposure, over the same samples
    std::vector<_tag_RAWImage> MFArray;
    std::vector<_tag_RAWImage> HDRArray;
    cv::Mat copies[2];                         // samples of the last and of the second-to-last frame of HDRArray
};

int preprocess(const TenebraState& state, BurstFrames& burst, TenebraInitParam& setup, effect_param* effect,
               const Cancel& cancel);
