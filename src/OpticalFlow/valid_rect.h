// How much of a frame is left once it has been warped onto the reference.
//
//     const __tag_rect valid = calcWarpValidRect(gray.size(), gray.size(), homography);
#pragma once
#include "common/homography.h"
#include "norvale_vrl.h"

// The part of the destination whose pixels all have a place in the source, with a neighbour to the right and below.
// Only a region of the destination is looked at; null: all of it.
__tag_rect calcWarpValidRect(cv::Size source, cv::Size destination, const Homography& homography,
                             const __tag_rect* region = nullptr);

// As the burst merge counts: a frame that is only shifted, to the nearest pixel, stays valid as a whole. A region
// moves with it instead.
__tag_rect QHDRP_WarpValidRect(cv::Size source, cv::Size destination, const Homography& homography,
                               const __tag_rect* region = nullptr);
