// Gives a frame what a brighter one of the same scene adds: its light in the dark and middle tones, and its colours.
// What only the extra frame shows is left out. The differences are found on small images: its noise stays behind.
//
//     QHDRP_ExtraFrameFusion(memory, frames.front(), frames.back(), output);
#pragma once
#include "norvale_vrl.h"
#include "platform/memory.h"

constexpr int least_fusion_side = 16;   // px: below, the small images have no pixel

// All three are NV21 of one size with even sides; the output may be the base. Throws 4, before it writes.
void QHDRP_ExtraFrameFusion(MemMgrHandle memory, const KVIMOFFSCREEN& base, const KVIMOFFSCREEN& extra,
                            const KVIMOFFSCREEN& output);
