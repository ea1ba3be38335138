// Merges registered RAW frames into one, tile by tile on eight threads.
//
//     MergeWorkRecord merge = ...;
//     int status = QHDRP_MergeTiles(memory, merge, false, Error_HVX);      // 4: no memory, 8193: a thread didn't start
#pragma once
#include "burst/merge_tile.h"

// sigma is the noise as the weights see it, gain the total gain.
MergeNoiseLevels QHDRP_MergeNoiseLevels(float sigma, float gain);

// What staged mode takes for DiffTor, by sensor gain times ISP gain.
int staged_threshold(float gain);

// The region worker is a ninth thread, which has the tiles of the middle to itself. Returns the first failure; one of
// the region worker is also stored in Error_HVX.
int QHDRP_MergeTiles(MemMgrHandle memory, const MergeWorkRecord& merge, bool region_worker, int& Error_HVX);
