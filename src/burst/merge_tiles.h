// Merges registered RAW frames into one, tile by tile on eight threads.
//
//     MergeWorkRecord merge = ...;
//     int status = QHDRP_MergeTiles(memory, merge);          // 4: no memory, 8193: a thread didn't start
#pragma once
#include "burst/merge_tile.h"

// sigma is the noise as the weights see it, gain the total gain.
MergeNoiseLevels QHDRP_MergeNoiseLevels(float sigma, float gain);

int QHDRP_MergeTiles(MemMgrHandle memory, const MergeWorkRecord& merge);
