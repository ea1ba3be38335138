// A small gray image of a RAW frame, to see how it lies against another: as a display shows it, with the gains in.
//
//     cv::Mat1b gray(frame.i32Height / 8 * 2, frame.i32Width / 8 * 2);
//     QHDRP_ConvertDownscale(frame, gray, 4, params);
#pragma once
#include "burst/burst.h"

// The factor, 4 or 8, is the number of samples across and down that become one pixel. The frame has at least as many as
// the image takes.
void QHDRP_ConvertDownscale(const KVIMOFFSCREEN& frame, Out8 gray, int factor, const QHDRP_Params& params);
