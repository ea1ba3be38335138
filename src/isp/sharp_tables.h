// What steers the sharpening, looked up by brightness and by detail. Made once for a frame.
//
//     const SharpTables tables(settings, QBP_RGGB);           // throws Fault(bad_argument)
//     int gain = tables.gain_centre[detail] + tables.boost[level];
//
// Levels have 12 bits.
#pragma once
#include "common/bayer.h"
#include "isp/raw_sharp.h"

struct LumaWeights { uint32_t r, g, b; };          // Q9, of one sample; green has two
inline constexpr LumaWeights luma_weights[] = {{153, 150, 58}, {216, 117, 62}};

struct SharpTables {
    SharpTables(const SharpSettings& settings, int pattern, const LumaWeights& weights = luma_weights[1]);

    uint8_t gain_centre[128], gain_border[128];   // by detail, in 1/128
    uint8_t detail_weight[4096];                  // 12 in the dark … 1: there a difference shows more
    uint8_t boost[4096];                          // of small details: 0 … 48, as it gets brighter
    uint16_t shadow_weight[4096];                 // Q10, how far a level goes towards grey; all 0: not at all
    uint32_t luma[4][4096];                       // Q18, each site's part in the luma of its cell
    int32_t green_black;                          // black level of the green in the upper row
    int32_t black[4], grey_gain[4];               // of each site; Q9, from luma to its own level
    int32_t limit[4];                             // no sample moves by more than this times the gain
};

// The parts of it. lo and hi: black and white level.
struct LevelTables {
    uint16_t level_map[4096];                     // levels after the curve gain
    uint16_t level_gain[4096];                    // Q10, 1.0 … 1.5
};
LevelTables build_level_tables(int lo, int hi, float curve_gain, float scale = 1);
void build_detail_gain_table(uint8_t (&table)[128], float sigma, int peak, int base, int length);
void build_shadow_table(const LevelTables& levels, uint16_t (&weight)[4096], int lo, int hi, int strength);
