// The fusion of a hand-held burst: the merged frame, the darker exposures and a brightened copy become one frame, whose
// dark regions are lifted.
//
//     demosic_preprocess(hdr);                             // all that doesn't need the reference
//     demosaic_hdr(hdr, reference, output, effect);
//
// Frames are aligned, and as bright as they were taken.
#pragma once
#include "common/view.h"
#include "dkr/raw_hdr.h"

void demosic_preprocess(RAW_HDR& hdr);

// Writes the output, CV_16SC1, with samples of up to 32767, and uses up the reference's samples.
void demosaic_hdr(RAW_HDR& hdr, const _tag_RAWImage& reference, cv::Mat& output, const effect_param& effect);

// Two masks, of 0 … 255, for the denoise of the darkest frame and the next one: how much of the picture comes from
// each. Grays are CV_8UC1, from the darkest exposure on.
void calc_weight_samllmask(const std::vector<cv::Mat>& thumb_grays, Out8 darkest, Out8 brightest);
