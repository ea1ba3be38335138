// One step of a pyramid, down or up. Sample i of the half plane lies on sample 2i of the full one.
//
//     const PlaneBuffer<int16_t> half(memory, half_size(full.size()));
//     QHDRP_Downsample2x(full, half);
//     QHDRP_Upsample2x(smooth, half);
#pragma once
#include "common/view.h"

inline cv::Size half_size(cv::Size size) { return {(size.width + 1) / 2, (size.height + 1) / 2}; }

// Weights 1, 2, 1 both ways; at an edge 1, 1. A single row or column stands for its neighbours too.
void QHDRP_Downsample2x(InS16 full, OutS16 half);

// Straight lines between the samples; beyond the last one it repeats.
void QHDRP_Upsample2x(OutS16 full, InS16 half);
