// White-balance gains and a digital scale over a 16-bit Bayer image, put in or taken out again.
//
//     apply_awbgain_scale(raw, frame.awbGain, pattern, 0, 1.0f, 14, 14, false);      // in
//     apply_awbgain_scale(raw, frame.awbGain, pattern, 0, 1.0f, 14, 14, true);       // out: the scale comes first
#pragma once
#include <opencv2/core.hpp>

#include "common/bayer.h"

// Gains are R, G, B. gain_bits limits what the gains give, on the way in; out_bits limits the result. Returns 0,
// and leaves an image of an unknown pattern as it is.
int apply_awbgain_scale(cv::Mat& image, const float* gains, _tag_NOR_BAYER_PATITEMN pattern, int reserved, float scale,
                        int gain_bits, int out_bits, bool inverse);
