// How much of each exposure the linear fusion takes: all of it unless it is nearly clipped, and what has moved from one
// frame alone.
//
//     calc_hard_masks(gray_plain, max_plain, masks, reference, QBP_RGGB, 14, ghost_map, hl_ghost);
//
// Thumbnails are CV_8UC1 and lie on the reference, the last of two frames or more in ascending order of exposure.
#pragma once
#include <vector>

#include "common/bayer.h"
#include "common/view.h"

constexpr int hard_mask_bits = 7, whole_hard_mask = 1 << hard_mask_bits;

// A mask tells a frame's share against all darker ones, 0 … 128, and is smooth; that of frame 0 is 0 or 255. The
// brights hold the largest of B, G and R, and the reference is the Bayer frame itself. Some camera modes leave the maps
// of calc_ghost_area blurred.
void calc_hard_masks(const std::vector<cv::Mat>& guides, const std::vector<cv::Mat>& brights,
                     std::vector<cv::Mat>& masks, In16 reference, _tag_NOR_BAYER_PATITEMN pattern, int bits,
                     cv::Mat& ghost_map, cv::Mat& hl_ghost);
