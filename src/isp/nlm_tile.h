// Denoises one tile of a Bayer frame on four scales, from the coarsest to the finest: what changed on one is taken over
// to the next.
//
//     NlmScratch scratch(memory, largest_tile);
//     mlnr_tile_worker({frame, out, 14, mask, tables}, tile, scratch);
//
// On each scale a block of 4 x 4 samples is averaged with the eight blocks two samples away, each by a weight that
// falls with the distance of their guides: 8-bit images of what the eye would see.
#pragma once
#include "common/buffer.h"
#include "isp/nlm_tables.h"

constexpr int nlm_margin = 32;         // samples around a tile that it is worked on with

struct MlnrWorkerArgs {
    In16 source;
    Out16 destination;                 // another frame: tiles read beyond their borders
    int bits;
    In8 mask;                          // a pixel for every 8 x 8 samples of the frame and of a margin around it
    const NlmTables& tables;
};

// Work memory for one tile at a time.
struct NlmScratch {
    NlmScratch(MemMgrHandle memory, cv::Size largest_tile);

    Buffer<uint16_t> level[nlm_levels], before[nlm_levels];   // before: the level as it was, then its correction
    Buffer<uint16_t> denoised, line;
    Buffer<uint8_t> guide, strong;
    Buffer<int32_t> sums;
};

void mlnr_tile_worker(const MlnrWorkerArgs& args, cv::Rect tile, NlmScratch& scratch);
