// Which frame of a burst shows the most detail, by the strongest steps in the middle of a gray image of half its size.
//
//     const int reference = QHDRP_ChooseSharpest(memory, frames.first(3), params);
#pragma once
#include "burst/burst.h"

// The first of equals. There is at least one frame, and all are alike. Throws 4.
int QHDRP_ChooseSharpest(MemMgrHandle memory, std::span<const KVIMOFFSCREEN> frames, const QHDRP_Params& params);

// The outer sixth on each side doesn't count.
int64_t QHDRP_SharpnessScore(In8 gray);
