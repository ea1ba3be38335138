// A Bayer frame split into what fusion works on, and joined again: luminance as a display shows it, and the ratio of
// each sample to it.
//
//     const std::vector<uint16_t> gamma = calc_gammaTable(14, 2.3f), degamma = calc_degammaTable(14, 1 / 2.3f);
//     bayerCvtYRatio(raw, luminance, ratio, QBP_RGGB, gamma);
//     YRatioCvtBayer(luminance, ratio, raw, degamma);
//
// Luminance has 14 bits and leans towards the brightest channel, so that a coloured light isn't taken for a dark one.
// A ratio is Q14, and below 2.0.
#pragma once
#include <vector>

#include "common/view.h"

// The width and height are even. Mode 0 weighs the brightest channel by 14/16, any other mode by 12/16.
void bayerCvtYRatio(const cv::Mat& src, OutS16 luminance, OutS16 ratio, int pattern,
                    const std::vector<uint16_t>& gamma_table, int mode = 0);
// out may be the luminance.
void YRatioCvtBayer(In16 luminance, In16 ratio, Out16 out, const std::vector<uint16_t>& degamma_table);

// Curves of the shape of sRGB's, for any gamma: linear light to codes of as many bits, and back.
std::vector<uint16_t> calc_gammaTable(int bits, float gamma);
std::vector<uint16_t> calc_degammaTable(int bits, float inverse_gamma);
