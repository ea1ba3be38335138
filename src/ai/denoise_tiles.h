// How the AI denoise cuts a frame into overlapping tiles.
//
// Tiles count cells of 2 x 2 samples; widths and heights of frames count samples, and are at least those of a tile.
//
//     const DenoiseGrid grid = {TileAxis(3000), TileAxis(4000)};
//     for (int i = 0; i < grid.count(); ++i) denoise(grid.tile(i));
#pragma once
#include <cstddef>

constexpr int tile_side = 544, tile_overlap = 32, tile_step = tile_side - tile_overlap;   // cells
constexpr size_t tile_cells = size_t{tile_side} * tile_side;
constexpr size_t tile_samples = 4 * tile_cells;

// The tiles along one side of the frame. The last one ends where the frame ends; each writes the cells between the
// middles of its overlaps, so that every cell belongs to one tile.
struct TileAxis {
    int cells, count;

    explicit TileAxis(int samples) : cells(samples / 2), count((cells - tile_overlap - 1 + tile_step) / tile_step) {}
    int origin(int tile) const { return tile + 1 < count ? tile * tile_step : cells - tile_side; }
    int begin(int tile) const { return tile ? tile * tile_step + tile_overlap / 2 - origin(tile) : 0; }
    int end(int tile) const { return tile + 1 < count ? tile_side - tile_overlap / 2 : tile_side; }
};

struct DenoiseTile {
    int index;                       // row by row
    int row, column;                 // of its first cell in the frame
    int top, bottom, left, right;    // the part that it writes, inside the tile; without bottom and right
};

struct DenoiseGrid {
    TileAxis down, across;

    int height() const { return 2 * down.cells; }
    int width() const { return 2 * across.cells; }
    size_t samples() const { return size_t(height()) * size_t(width()); }
    int count() const { return down.count * across.count; }
    DenoiseTile tile(int index) const {
        const int y = index / across.count, x = index % across.count;
        return {index, down.origin(y), across.origin(x), down.begin(y), down.end(y), across.begin(x), across.end(x)};
    }
};
