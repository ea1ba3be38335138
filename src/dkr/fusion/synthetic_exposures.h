// Four exposures of one linear Bayer frame, as a display would show them: images of its luminance, half as wide and
// high, each brighter than the one before.
//
//     raw_hdrframes_down2_4(frame, exposures, luminance, QBP_RGGB, {.all = 5, .base = 1}, preview_gamma_lut);
//
// Exposures hold codes of 12 bits. The luminance is linear, and leans towards the brightest colour of a cell.
#pragma once
#include <span>
#include <vector>

#include "common/bayer.h"
#include "common/view.h"

constexpr int exposure_bits = 12;

// In EV. The exposures are brighter than the frame by 0, (all − base) / 2, all − base, and all.
struct Brightening {
    float all;
    float base;
};

// Frame and luminance have 15 bits. The table takes 10 bits to 14.
void raw_hdrframes_down2_4(In16 frame, const std::vector<cv::Mat>& exposures, Out16 luminance,
                           _tag_NOR_BAYER_PATITEMN pattern, Brightening stops, std::span<const uint16_t> gamma_table);

// The frame has so many bits, the luminance all of its 16. The table takes 12 bits to 12.
void raw_hdrframes_down2_4_int32(View<const int32_t> frame, const std::vector<cv::Mat>& exposures, Out16 luminance,
                                 _tag_NOR_BAYER_PATITEMN pattern, Brightening stops,
                                 std::span<const uint16_t> gamma_table, int bits);
