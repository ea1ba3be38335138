// The fusion of camerastate 3: two or three exposures become one linear frame under hard masks, which is tone-mapped.
//
//     deghost_hardmask(hdr);                               // makes the hard masks
//     linearfusion_preprocess(hdr);                        // all that doesn't need the reference
//     linearfusion_hdrplus(hdr, reference, output, effect);
//
// The linear frame has 15 bits, in some camera modes 20; its white is that of the darkest exposure. So at 15 bits the
// reference loses one bit for each EV beyond the first that it is brighter.
#pragma once
#include "dkr/raw_hdr.h"

void linearfusion_preprocess(RAW_HDR& hdr);

// Writes the output, CV_16SC1, with samples of up to 32767, and uses up the samples of all frames.
void linearfusion_hdrplus(RAW_HDR& hdr, const _tag_RAWImage& reference, cv::Mat& output, const effect_param& effect);
