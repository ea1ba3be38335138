// Sharpens one tile of a Bayer frame.
//
//     raw_sharp_tile({source, destination, 14, settings, tables}, {col, row}, scratch);
//
// Luma and its mean over 5 x 5 cells tell how much detail a cell holds and how bright it is; both together give the
// gain. Tiles near the border of the frame's middle part blend from one table of gains to the other.
#pragma once
#include "common/view.h"
#include "isp/sharp_tables.h"

constexpr int sharp_side = 128;                    // samples that a tile writes along a side
constexpr int sharp_margin = 4;                    // and reads around them: as far as the filters reach
constexpr int sharp_window = sharp_side + 2 * sharp_margin, sharp_cells = sharp_window / 2;

struct SharpFrame {
    In16 source;
    Out16 destination;                             // another frame: tiles read beyond their borders
    int bits;                                      // 10, 12 or 14
    const SharpSettings& settings;
    const SharpTables& tables;
};

// Work memory for one tile at a time.
struct SharpTile {
    uint16_t samples[sharp_window][sharp_window];  // 12 bits
    uint16_t luma[sharp_cells][sharp_cells];       // then the gain
    uint16_t mean[sharp_cells][sharp_cells];
};

// Tiles begin every 128 samples, and the last one of a row or column ends with the frame. Each writes what no later one
// covers: the order doesn't matter.
void raw_sharp_tile(const SharpFrame& frame, cv::Point number, SharpTile& tile);
