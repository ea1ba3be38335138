// Tone-maps a merged Bayer frame in its place: shadows and faces get brighter, black and the highlights stay.
//
//     tone_map_merged(handle, merged, format, run);
//
// The samples come as the merge leaves them, at 14 bits, and go at the depth of the format.
#pragma once
#include "burst/handle.h"
#include "common/raw_format.h"

// px: one Bayer cell in each mesh of the shading grid.
constexpr int least_tone_width = 32, least_tone_height = 24;

// Sets toneContrast of the run record. Throws 4.
void tone_map_merged(const HDRPHandle& handle, Out16 merged, RawFormat format, QHDRP_RunParams& run);
