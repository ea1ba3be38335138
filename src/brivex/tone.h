// Brightens a fused frame as its scene needs, and keeps what is bright already: each place has a gain of its own, from
// two exposures of the frame that are blended as pyramids.
//
//     brivex_tone_state tone;
//     tone.image = frame;                 // Bayer samples, 16 bits signed, white at 16383
//     brivex_tone_pipeline(tone);
#pragma once
#include <cstdint>

#include <opencv2/core.hpp>

struct brivex_tone_state {
    int32_t verbose = 0;      // bit 0: text, bit 1: times
    cv::Mat image;            // changed in place; with fewer than 321 rows or columns it stays as it is
    void* scratch = nullptr;  // memory for as many samples as the image has; null: the pipeline takes its own
    int32_t curve = 40;       // contrast, in 1/200
    int32_t dgain = 0;        // Q12: the brighter exposure's gain, 2 … 7.5, which the pipeline finds
    uint32_t stageidx = 0;
    int64_t tick_last = 0, tick_total = 0;
};

void brivex_tone_pipeline(brivex_tone_state& state);
