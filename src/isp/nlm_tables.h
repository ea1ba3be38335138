// What steers the non-local means filter: how much two blocks count as alike. Made once for all tiles.
//
//     const NlmTables tables(noise, black_level);
//     int weight = tables.weight[level][strong][distance];     // of the guides of two blocks
#pragma once
#include <array>

#include "isp/nlm_denoise.h"

constexpr int nlm_levels = 4;                       // 0 is the finest
constexpr int nlm_distances = 16 * 255 + 1;         // summed over the 16 pixels of a block

struct NlmTables {
    NlmTables(const NlmNoise& noise, const uint32_t (&black_level)[4]);

    uint8_t weight[nlm_levels][2][nlm_distances];   // 0, 2, 4 … 128; the second table where the mask isn't 0
    uint8_t guide[4][4096];                         // for each site, from 12 bits
};

// How bright a linear level of 10 bits looks.
extern const std::array<uint8_t, 1024> nlm_guide_curve;

// Classes by distance: c stands for the weight 2^(c − 1), 0 and 1 for none.
void build_nlm_weight_table(uint8_t (&table)[512], float strength);
