// The four Bayer patterns: which colour lies where in a cell of 2 x 2 samples.
//
// Sites are numbered row by row: 0 top left, 1 top right, 2 bottom left, 3 bottom right. Channels are R, Gr, Gb, B;
// Gr is the green of the red rows.
//
//     const int red = site_of(QBP_GBRG, channel_r);                  // 2
//     raw(2 * y + row_of(red), 2 * x + column_of(red))
#pragma once
#include <array>

#include "common/check.h"

enum _tag_NOR_BAYER_PATITEMN { QBP_RGGB, QBP_GRBG, QBP_GBRG, QBP_BGGR };
enum Channel { channel_r, channel_gr, channel_gb, channel_b };

using Sites = std::array<int, 4>;

// For each pattern the site of R, Gr, Gb and B. Each row is its own inverse: it gives the channel of a site too.
inline constexpr std::array<Sites, 4> bayer_sites = {{
    {0, 1, 2, 3},   // RGGB
    {1, 0, 3, 2},   // GRBG
    {2, 3, 0, 1},   // GBRG
    {3, 2, 1, 0},   // BGGR
}};
static_assert([] {
    for (const Sites& sites : bayer_sites)
        for (int i = 0; i < 4; ++i)
            if (sites[size_t(sites[size_t(i)])] != i) return false;
    return true;
}());

constexpr bool is_bayer_pattern(int pattern) { return pattern >= 0 && pattern < 4; }
constexpr int site_of(int pattern, Channel channel) { return bayer_sites[size_t(pattern)][size_t(channel)]; }
constexpr Channel channel_at(int pattern, int site) { return Channel(bayer_sites[size_t(pattern)][size_t(site)]); }
constexpr int colour_of(Channel channel) { return (channel + 1) / 2; }   // a place in R, G, B
constexpr int row_of(int site) { return site >> 1; }
constexpr int column_of(int site) { return site & 1; }

// A value for each of R, G and B, spread over the sites; other patterns leave the cell as it is.
inline void awb_gains_to_bayer(const float* rgb, float* cell, _tag_NOR_BAYER_PATITEMN pattern) {
    if (!is_bayer_pattern(pattern)) return;
    for (int site = 0; site < 4; ++site) cell[site] = rgb[colour_of(channel_at(pattern, site))];
}
