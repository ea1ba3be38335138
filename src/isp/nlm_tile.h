// Denoises one tile of a Bayer frame on four scales, from the coarsest to the finest: what changed on one is taken over
// to the next.
//
//     const NlmTables tables(noise, black_level);
//     NlmScratch scratch(memory, largest_tile);
//     mlnr_tile_worker(source, destination, bits, tile, mask, tables, scratch);
//
// On each scale a block of 4 x 4 samples is averaged with the eight blocks two samples away, each weighted by how much
// its patch of the guide, an 8-bit image of what the eye would see, differs from the block's own.
#pragma once
#include "common/buffer.h"
#include "isp/nlm_denoise.h"

constexpr int nlm_levels = 4;          // 0 is the finest
constexpr int nlm_margin = 32;         // samples around a tile that it is worked on with
constexpr int nlm_distances = 16 * 255 + 1;

// Made once for all tiles.
struct NlmTables {
    NlmTables(const NlmNoise& noise, const uint32_t (&black_level)[4]);

    uint8_t weight[nlm_levels][2][nlm_distances];   // 0, 2, 4 … 128; the second where the mask isn't 0
    uint8_t guide[4][4096];                         // for each site
};

// The eyes' view of a linear level of 10 bits.
extern const std::array<uint8_t, 1024> nlm_guide_curve;

// Weights 2 … 8, as powers of two and one more, by guide distance in steps of 1/16; 0 and 1 give none.
void build_nlm_weight_table(uint8_t (&table)[512], float strength);

// Work memory for one tile at a time.
struct NlmScratch {
    NlmScratch(MemMgrHandle memory, cv::Size largest_tile);

    Buffer<uint16_t> level[nlm_levels], before[nlm_levels];   // before: the level as it was, then its correction
    Buffer<uint16_t> denoised, line;
    Buffer<uint8_t> guide, strong;
    Buffer<int32_t> sums;
};

// The mask covers the frame and the margin around it, a pixel for every 8 x 8 samples.
void mlnr_tile_worker(In16 source, Out16 destination, int bits, cv::Rect tile, In8 mask, const NlmTables& tables, NlmScratch& scratch);
