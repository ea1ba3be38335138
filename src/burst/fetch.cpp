/*
 * Copies Bayer cells into a tile whose four colour planes lie one above the other, each a quarter
 * of its rows. Both ways of filling a tile end in one routine, which clamps places to the frame.
 * The plain copy hands it the whole tile, the warp hands it runs of blocks.
 */
#include "burst/fetch.h"

#include <algorithm>
#include <cmath>

#include "common/bayer_planes.h"
#include "common/fixed_point.h"

namespace {
// Fills a part of the tile from the frame's cell `from` on.
void copy_cells(In16 frame, Out16 tile, cv::Rect part, cv::Point from) {
    const int rows = frame.rows / 2, cols = frame.cols / 2;
    // Only columns decide on the quick path, since rows are clamped one by one either way.
    const bool inside = from.x >= 0 && from.x + part.width <= cols;
    for (int site = 0; site < 4; site += 2) {
        const Out16 left = plane_of(tile, site).part(part), right = plane_of(tile, site + 1).part(part);
        for (int y = 0; y < part.height; ++y) {
            const uint16_t* const row = &frame(2 * std::clamp(from.y + y, 0, rows - 1) + row_of(site), 0);
            if (inside) {
                split_row(row + 2 * from.x, left.row(y), right.row(y));
                continue;
            }
            for (int x = 0; x < part.width; ++x) {
                const uint16_t* const cell = row + 2 * std::clamp(from.x + x, 0, cols - 1);
                left(y, x) = cell[0];
                right(y, x) = cell[1];
            }
        }
    }
}
}

// The shift to the origin acts first: under a move by 3 columns, cell 0 of a tile at −8 comes from
// −5. Scaling changes no place, as the warp divides by the third coordinate, but the corner
// element must not be 0.
QHDRP_Transform QHDRP_TileHomography(const QHDRP_Transform& transform, cv::Point origin) {
    QHDRP_Transform tile = transform * QHDRP_Transform(1, 0, float(origin.x), 0, 1, float(origin.y), 0, 0, 1);
    tile *= 1 / tile(2, 2);
    tile(2, 2) = 1;
    return tile;
}

void QHDRP_CopyTileClamped(In16 frame, Out16 tile, cv::Point origin) {
    copy_cells(frame, tile, {0, 0, tile.cols, tile.rows / 4}, origin);
}

void QHDRP_WarpTile(In16 frame, Out16 tile, const QHDRP_Transform& transform) {
    constexpr int block = 8;
    // Far outside, every place gives the same cells.
    const auto place = [](float at, int cells) {
        // A block at −8 covers −8 … −1, which all repeat cell 0. The limits also keep huge values
        // within an int.
        return to_int(std::clamp(std::round(at), float(-block), float(cells)));
    };
    for (int y = 0; y < tile.rows / 4; y += block) {
        cv::Rect part(0, y, 0, std::min(block, tile.rows / 4 - y));    // blocks that lie side by side in the frame, too
        cv::Point origin;
        for (int x = 0; x < tile.cols; x += block) {
            const cv::Vec3f at = transform * cv::Vec3f(float(x), float(y), 1);
            const cv::Point from(place(at[0] / at[2], frame.cols / 2), place(at[1] / at[2], frame.rows / 2));
            // A run starts with width 0, so a first block from elsewhere copies nothing here.
            // Blocks from columns 3 and 11 of one row join into 16 cells, and a third from 20
            // starts a new run.
            if (from != origin + cv::Point(part.width, 0)) {
                copy_cells(frame, tile, part, origin);
                part = {x, y, 0, part.height};
                origin = from;
            }
            part.width += std::min(block, tile.cols - x);
        }
        copy_cells(frame, tile, part, origin);
    }
}
