// Shrinks or grows a mask of 0 and 255 in its place, by steps to the left, right, above and below.
//
//     QHDRP_MaskErode(mask, 1);
//     QHDRP_MaskDilate(mask.part(window), 3);
//
// What lies outside counts as clear, so erosion always clears the edge. Both take 1 … 253 steps and do nothing for any
// other number. They return how many pixels have changed.
#pragma once
#include "common/view.h"

int QHDRP_MaskErode(Out8 mask, int steps);
int QHDRP_MaskDilate(Out8 mask, int steps);
