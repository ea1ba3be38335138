// Lifts the shadows of one linear Bayer frame without losing its highlights: four exposures made from it are fused, and
// every sample takes the gain that this comes to around it, 1 … 96.
//
//     Single_Bayer_HDR({}, frame, buffers, {}, portrait, QBP_RGGB, effect, {.all = 5, .base = 1});
#pragma once
#include <vector>

#include "common/records.h"
#include "dkr/fusion/synthetic_exposures.h"

constexpr int linear_bits = 15, accumulated_bits = 20;

// The frame has 15 bits, before and after. With an accumulated frame, CV_32SC1 and of 20 bits, it is only written, and
// has 14. The first two buffers are continuous, as large as the frame, and overwritten. The guard mask is that of
// ResultYFix, half as wide and high, for the camera modes of 20 bits. The portrait may be empty.
void Single_Bayer_HDR(const cv::Mat& accumulated, const cv::Mat& frame, const std::vector<cv::Mat>& buffer_raws,
                      const cv::Mat& guard_mask, const cv::Mat& portrait, _tag_NOR_BAYER_PATITEMN pattern,
                      const effect_param& effect, Brightening stops);
