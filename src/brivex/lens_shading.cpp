/*
 * Multiplies each sample by a gain taken bilinearly from the grid of its place in the Bayer cell.
 * The grids' columns are spread first, once per grid, into Q12 rows half as wide as the frame. The
 * rows between are then mixed on the fly, while the frame is changed in place.
 */
#include "brivex/lens_shading.h"

#include <algorithm>

#include "brivex/core.h"
#include "common/fixed_point.h"

namespace {
constexpr int one = 4096;   // gains are Q12

// Straight between the grid's columns.
cv::Mat brivex_lsc_expand_rows(InF grid, int hcols) {
    cv::Mat expanded = qm::matrix(grid.rows, hcols, CV_16SC1);
    const OutS16 out = expanded;
    const float step = float(grid.cols - 1) / float(hcols - 1);
    for (int c = 0; c < hcols; ++c) {
        const float at = float(c) * step;
        // In the last column at reaches grid.cols - 1. Holding i to grid.cols - 2 leaves f = 1 and
        // a right neighbour to read.
        const int i = std::min(grid.cols - 2, int(at));
        const float f = at - float(i);
        for (int r = 0; r < grid.rows; ++r)
            out(r, c) = to_int<int16_t>((grid(r, i) + f * (grid(r, i + 1) - grid(r, i))) * one);
    }
    return expanded;
}
}

void brivex_lsc_apply(OutS16 image, const LensGrid& grid) {
    const int lscrow = grid[0].rows, lsccol = grid[0].cols, hrows = image.rows / 2, hcols = image.cols / 2;
    QM_ASSERT(2 < lscrow && lscrow <= hrows);
    QM_ASSERT(2 < lsccol && lsccol <= hcols);
    QM_ASSERT((image.rows | image.cols) % 2 == 0);
    cv::Mat expanded[4];
    for (size_t k = 0; k < 4; ++k) expanded[k] = brivex_lsc_expand_rows(grid[k], hcols);

    const float step = float(lscrow - 1) / float(hrows - 1);
    each_in_turn(0, image.rows, [&](int y) {
        const float at = step * float(y / 2);
        const int i = std::min(int(at), lscrow - 1), below = std::min(lscrow - 1, i + 1);
        // The weights add up to 4096: at = 1.25 gives lower 1024 and upper 3072. On the grid's
        // last row, i and below are the same.
        const int lower = int((at - float(i)) * one), upper = one - lower;
        for (int b = 0; b < 2; ++b) {
            const InS16 gains = expanded[2 * (y & 1) + b];
            const int16_t* const g0 = &gains(i, 0);
            const int16_t* const g1 = &gains(below, 0);
            int16_t* const row = &image(y, b);
            for (int c = 0; c < hcols; ++c) {
                const int gain = (upper * g0[c] + lower * g1[c]) >> 12;
                row[2 * c] = int16_t(std::clamp((gain * row[2 * c]) >> 12, -32768, 32767));
            }
        }
    });
}
