// Cuts a tile out of a RAW frame, taken apart into its colour planes. Cells beyond the frame repeat those at its edge.
//
//     QHDRP_CopyTileClamped(frame, tile, {-8, -8});          // the reference
//     QHDRP_WarpTile(frame, tile, QHDRP_TileHomography(transform, {-8, -8}));
//
// Places count Bayer cells. Whole cells move and none is interpolated: noise stays as it is, and so do the colours.
#pragma once
#include "common/view.h"

// From a cell of the reference to the same thing in a frame: the homography, row by row.
using QHDRP_Transform = cv::Matx33f;

// The same from a cell of the tile that begins at the origin.
QHDRP_Transform QHDRP_TileHomography(const QHDRP_Transform& transform, cv::Point origin);

void QHDRP_CopyTileClamped(In16 frame, Out16 tile, cv::Point origin);

// Moves blocks of 8 x 8 cells, each by what its upper left corner asks for.
void QHDRP_WarpTile(In16 frame, Out16 tile, const QHDRP_Transform& transform);
