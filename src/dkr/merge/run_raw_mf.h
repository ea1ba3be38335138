// Module 3 of the merge: the tile-matching fusion of raw_mf/mf_fusion.h.
//
//     const int status = run_raw_mf(MFArray, setup.lsc, gain_mosaic(shading), setup, output);
#pragma once
#include "dkr/merge/merge.h"

// As RAWMFDenoise; the result has 14 bits, and the ISP gain is in its samples. The mosaic covers the whole frame. After
// a failure frame 0 and the crop are as they were.
int run_raw_mf(std::vector<_tag_RAWImage>& MFArray, const _tag_NOR_LenshadingTable& lsc, const cv::Mat& mosaic,
               TenebraInitParam& setup, KVIMOFFSCREEN& output);

// The planes as one image that is laid out like the frame.
cv::Mat gain_mosaic(const GainPlanes& shading);
