// Gives fused luminance its look: the range between a black point and a soft white point, through the tone curves.
//
//     QHDRP_ToneMapLuma(tones, fused, &run);
//
// The luminance has 12 bits, and may lie beyond them on either side; tones are 0 … 1023. The black point follows the
// one lowest value, so a little noise at a dark edge can move all shadows by some percent.
#pragma once
#include "burst/burst.h"

// Reads the five tone settings of the record; without one they are 0.
void QHDRP_ToneMapLuma(Out16 tones, InS16 luma, const QHDRP_RunParams* run);
