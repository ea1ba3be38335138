// The multi-frame denoise library, as the night pipeline uses it: for module 1 of the merge, and to make one frame of
// those at the middle exposure.
//
//     if (const int status = run_brivex(MFArray, shading, true, setup, output)) return status;
//
// The result is in frame 0, and setup.croprect is narrowed to what is valid of it. Whatever fails leaves both as they
// were; the samples of the other frames are lost. 16 frames at most.
#pragma once
#include <vector>

#include "common/records.h"
#include "mf/lens_shading.h"

// spatial: merges samples, else frequencies. The result is also in the output's plane, without lens shading and black
// level.
int run_brivex(std::vector<_tag_RAWImage>& MFArray, const GainPlanes& shading, bool spatial, TenebraInitParam& setup,
               KVIMOFFSCREEN& output);

// Leaves the result in frame 1 as well.
int brivex_fuse_frames(std::vector<_tag_RAWImage>& frames, bool spatial, TenebraInitParam& setup);
