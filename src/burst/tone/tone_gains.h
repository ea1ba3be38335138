// The gain that tone-maps each Bayer cell of a merged frame. Its greens are shown at a dark and at a bright exposure,
// the two are fused by how bright the surroundings are, and the gain is what takes the cell to that tone.
//
//     TonemappingBayerResultWithGuided(memory, frame, QHDRP_SelectToneCurve(convMode), run, gains);
#pragma once
#include "burst/display_curve.h"
#include "burst/tone/merged_frame.h"

constexpr int unit_gain = 64;   // gains are Q6, 0.5 … 8

// At least 16 x 12 cells. Sets toneContrast of the run record. Throws 4.
void TonemappingBayerResultWithGuided(MemMgrHandle memory, const MergedFrame& frame, const DisplayCurve& curve,
                                      QHDRP_RunParams& run, Out16 gains);
