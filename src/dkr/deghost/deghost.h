// Marks what moved between the exposures, so that the fusion takes it from one frame alone.
//
//     deghost_hardmask(hdr);                      // fills ghost_map and hl_ghost; 255: moved
//
// Comes after the alignment, and warps its thumbnails onto the reference. For the linear fusion it also makes the
// hard masks: they need the reference's samples, so this comes before raw_warp.
#pragma once
#include "dkr/raw_hdr.h"

void deghost_hardmask(RAW_HDR& hdr);

// Compares thumbnails, warped already and as bright as the reference, with that of the reference, inside their valid
// rectangles. The second map has the regions that are clipped in the reference.
void calc_ghost_area(const std::vector<cv::Mat>& grays, const std::vector<float>& evs,
                     const std::vector<__tag_rect>& rects, cv::Mat& ghost_map, cv::Mat& hl_ghost, int ref_id,
                     float gain);
