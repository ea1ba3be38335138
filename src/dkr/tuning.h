// How the result shall look: the caller's tuning, or one by gain, and what it comes to for the burst at hand.
//
//     select_tuning(&setup.tuning, block, gain);              // block may be null
//     config_sn_param(state, setup, &effect, &ratio, gain);
#pragma once
#include "common/records.h"
#include "dkr/state.h"

// The gain is sensor × ISP × ADRC gain in hundredths. Intensities and sharpness come out within their ranges.
int select_tuning(VrlTuningParam* tuning, const VrlTuningBlock* block, float gain);

// What the lens-shading grid gets on top for each channel, and the largest gain of R and B in it.
struct ColourRatio {
    float lsc_color_ratio[4] = {1, 1, 1, 1};   // R, Gr, Gb, B
    float most = 0;
};

// The gain is the total one of the brightest frame. Writes the tuning of the set-up, too, when there is none.
int config_sn_param(const TenebraState& state, TenebraInitParam& setup, effect_param* effect, ColourRatio* ratio,
                    float gain);
