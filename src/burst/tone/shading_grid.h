// The vignette of a typical lens, so that the tone mapping doesn't take dark corners for shadows.
//
//     shading_gains(y, cells, row);        // Q10: 1024 in the middle of the frame, nearly 3 times that in a corner
#pragma once
#include "common/view.h"

// The gains of row y of an image of that size, which is at least 16 x 12.
void shading_gains(int y, cv::Size size, std::span<int32_t> gains_q10);
