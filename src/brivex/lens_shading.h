// Takes the lens's shading out of a Bayer frame: each sample times a gain between those of a coarse grid.
//
//     brivex_lsc_apply(frame, grid);           // grid: gains for the four places of the Bayer cell, row by row
#pragma once
#include <array>

#include "common/view.h"

using LensGrid = std::array<InF, 4>;

// Grids have 3 x 3 gains or more, and no more than the frame has cells. Gains go up to 8.
void brivex_lsc_apply(OutS16 frame, const LensGrid& grid);
