// Brings the differently exposed frames of a burst to lie on their reference.
//
//     get_warp_martix(hdr);                       // how each frame lies, found on thumbnails
//     raw_warp(hdr, working, MFArray, croprect);  // the frames themselves
#pragma once
#include "dkr/raw_hdr.h"

// A frame that can't be aligned counts as lying on the reference already.
void get_warp_martix(RAW_HDR& hdr);

// Warps the first of the working frames, one for each exposure but the reference's, and narrows croprect to what all of
// them show. The merged frames but the first one are free by now: raw_mats has them as buffers, and swaps them with the
// frames.
void raw_warp(RAW_HDR& hdr, const std::vector<_tag_RAWImage>& working, const std::vector<_tag_RAWImage>& MFArray,
              __tag_rect& croprect);
