// Fuses four exposures of one scene, split into luminance and ratio (luminance.h), into one Bayer frame.
//
//     RawHDRFusion(frames, luminance, ratio, moved_highlight, moved, portrait, out, degamma, effect);
//
// All images are CV_16SC1 and of one size, from the darkest exposure to the brightest.
#pragma once
#include <vector>

#include "common/records.h"
#include "common/view.h"

// The frames' own samples aren't read: their memory becomes that of the weights, and the first ratio image that of the
// fused ratio. The other ratio images and not_second are released on the way. The masks are those of fusion_weights.h,
// and of the size of the frames.
void RawHDRFusion(const std::vector<cv::Mat>& frames, const std::vector<cv::Mat>& luminance,
                  std::vector<cv::Mat>& ratio, const cv::Mat& not_first, cv::Mat& not_second, const cv::Mat& portrait,
                  cv::Mat& out, const std::vector<uint16_t>& degamma_table, const effect_param& effect);

// Brings a fused luminance back between the darkest and the brightest of the four it came from. In some camera modes
// the second darkest shows through where the mask says so.
void ResultYFix(Out16 result, const std::vector<cv::Mat>& luminance, int bits, In8 guard_mask);
