// How much each of four exposures counts at each pixel of their fusion: the darkest in highlights, the brightest in
// shadows, and less of a dark one where it shows something that has moved.
//
//     calc_weight_mask(luminance, portrait, weights, moved_highlight, moved, 14);
//
// Luminance images are CV_16SC1, from the darkest exposure to the brightest, and hold codes of so many bits. Weights
// are CV_16SC1 too, and those of a pixel add up to 2^bits − 1 at most.
#pragma once
#include <vector>

#include "common/view.h"

// By brightness alone, for exposures that are made from one frame.
void calc_weight_mask(const std::vector<cv::Mat>& grays, const std::vector<cv::Mat>& weight_mask, int bits);

// The masks hold 255 where the darkest exposure, or the one after it, doesn't count. The portrait may be empty.
void calc_weight_mask(const std::vector<cv::Mat>& grays, const cv::Mat& portrait,
                      const std::vector<cv::Mat>& weight_mask, In8 not_first, In8 not_second, int bits);
