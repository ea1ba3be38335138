// Smooths an 8-bit plane so that its edges follow those of a guide: in each window of 2·radius + 1 pixels the result
// is the linear function of the guide that fits the input best. The cost is the same for every radius.
//
//     QHDRP_GuidedFilterColor(memory, picture, mask, 40, nullptr, mask, 16);        // the output may be the input
//
// Input and output are channel 0 of their images, which have the guide's size. Only the ROI is written; null is the
// whole image. Windows in which the guide varies by much less than epsilon, a variance, are averaged.
// Throws 2 for unequal sizes, a ROI outside the image, a radius below 0 or beyond any image; 3 for another format; 4.
#pragma once
#include "norvale_vrl.h"
#include "platform/memory.h"

// By channel 0 of the guide. The input is unsigned, but the output is signed: −128 … 127.
void QHDRP_GuidedFilter(MemMgrHandle memory, const KVIMOFFSCREEN& guide, const KVIMOFFSCREEN& input, int radius,
                        const __tag_rect* roi, const KVIMOFFSCREEN& output, double epsilon);

// By all three channels of the guide. Only the whole part of epsilon counts.
void QHDRP_GuidedFilterColor(MemMgrHandle memory, const KVIMOFFSCREEN& guide, const KVIMOFFSCREEN& input, int radius,
                             const __tag_rect* roi, const KVIMOFFSCREEN& output, double epsilon);
