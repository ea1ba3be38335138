// Finds where each block of a reference image lies in another frame, coarse to fine.
//
// Images are 16-bit luminance. Tiles are matched on a pyramid: a full search around what the coarser level found, then
// two scans in which each tile also tries what its neighbours found. The finest tiles hand their shifts to the cells,
// blocks of 16 x 16 every 8 samples, which are refined each by itself.
//
//     const TileMatcher<Rules> matcher(reference, 32);                     // 16, 32 or 64: the finest tiles
//     cv::Mat shifts(matcher.cells(), CV_32SC2);                           // x and y of each cell's shift
//     matcher.match(frame, shifts, matcher.first_direction());
//
// What clients do differently is in their rules:
//
//     struct Rules {
//         template <int tile>
//         static uint32_t distance(const int16_t* a, ptrdiff_t a_pitch, const int16_t* b, ptrdiff_t b_pitch);
//         static int cells_given(int tile);         // how many cells a side get a tile's shift
//         // What follows the last tile of a row, for its neighbours: the next row's first one, or, at coarse levels,
//         // as many tiles without a shift as the finest level's rows are longer.
//         static constexpr bool rows_adjoin;
//     };
#pragma once
#include <algorithm>
#include <bit>
#include <cstdint>
#include <type_traits>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "common/block_distance.h"
#include "common/view.h"

struct MatchLevel {
    int rows, cols;
    int radius;            // of the search
    int tile;              // px a side
    int tiles_y, tiles_x;
};

// From the finest to the coarsest, which has 256 … 511 samples on its short side, or is the only one.
inline std::vector<MatchLevel> match_levels(cv::Size size, int tile) {
    INVARIANT(tile == 16 || tile == 32 || tile == 64);
    const int count = std::max(int(std::bit_width(unsigned(std::min(size.width, size.height)) / 256)), 1);
    std::vector<MatchLevel> levels;
    int rows = size.height, cols = size.width;
    for (int i = 0; i < count; ++i, rows /= 2, cols /= 2) {
        const bool coarsest = i == count - 1;
        if (i) tile = std::max(tile / 2, coarsest ? 8 : 16);
        levels.push_back({rows, cols, i && coarsest ? 10 : 3, tile, rows / tile, cols / tile});
    }
    return levels;
}

template <class Rules> class TileMatcher {
public:
    TileMatcher(const cv::Mat& reference, int tile)
        : levels_(match_levels(reference.size(), tile)), reference_(pyramid(reference)) {}

    cv::Size cells() const { return {levels_[0].cols / 8 - 1, levels_[0].rows / 8 - 1}; }
    int first_direction() const { return levels_.size() % 2 ? -1 : 1; }

    // Scans go forwards and backwards in turn. Returns the direction in which the next one would start.
    int match(const cv::Mat& frame, View<cv::Point> shifts, int direction) const {
        const std::vector<cv::Mat> images = pyramid(frame);
        Grid tiles = grid(levels_.back());
        for (size_t i = levels_.size(); i-- > 0;) {
            const MatchLevel& level = levels_[i];
            with_tile(level.tile, [&](auto size) {
                const Pair<size, size> pair = {reference_[i], images[i]};
                pair.search(tiles, level.radius);
                pair.propagate(tiles, direction);
                pair.propagate(tiles, -direction);
            });
            if (i == 0) break;
            direction = -direction;
            tiles = finer(tiles, level, levels_[i - 1]);
        }

        Grid all = {shifts, std::vector<uint32_t>(size_t(shifts.rows * shifts.pitch))};
        give_to_cells(tiles, shifts);
        const Pair<16, 8> pair = {reference_[0], images[0]};
        pair.search(all, 0);
        pair.propagate(all, -1);
        pair.propagate(all, 1);
        pair.search(all, 1);
        return direction;
    }

private:
    // Blocks in rows and columns, with the shift of each and the distance that is left. Rows follow one another in
    // memory: that decides who is whose neighbour at their ends.
    struct Grid {
        View<cv::Point> shifts;
        std::vector<uint32_t> distances;
        std::vector<cv::Point> memory = {};
    };

    // Blocks of a size, every so many samples, in both images.
    template <int size, int step> struct Pair {
        InS16 reference, frame;

        uint32_t distance(int r, int c, int y, int x) const {
            return Rules::template distance<size>(&reference(r * step, c * step), reference.pitch, &frame(y, x),
                                                  frame.pitch);
        }

        // Every place around the shift that each block has. Of equal ones the first stays.
        void search(Grid& grid, int radius) const {
            for (int r = 0; r < grid.shifts.rows; ++r)
                for (int c = 0; c < grid.shifts.cols; ++c) {
                    cv::Point& shift = grid.shifts(r, c);
                    const int x0 = c * step, y0 = r * step, cx = x0 + shift.x, cy = y0 + shift.y;
                    const int last_x = std::min(cx + radius, frame.cols - size);
                    const int last_y = std::min(cy + radius, frame.rows - size);
                    uint32_t best = UINT32_MAX;
                    for (int y = std::max(cy - radius, 0); y <= last_y; ++y)
                        for (int x = std::max(cx - radius, 0); x <= last_x; ++x) {
                            const uint32_t d = distance(r, c, y, x);
                            if (d >= best) continue;
                            best = d;
                            shift = {x - x0, y - y0};
                        }
                    grid.distances[size_t(r * grid.shifts.pitch + c)] = best;
                }
        }

        // One scan, forwards (1) or backwards (−1): each block tries the shifts of the four neighbours before it.
        void propagate(Grid& grid, int direction) const {
            const View<cv::Point> shifts = grid.shifts;
            const ptrdiff_t pitch = shifts.pitch, all = pitch * shifts.rows;
            const ptrdiff_t neighbours[] = {-pitch - 1, -pitch, -pitch + 1, -1};
            for (int i = 0; i < shifts.rows; ++i)
                for (int j = 0; j < shifts.cols; ++j) {
                    const int r = direction > 0 ? i : shifts.rows - 1 - i, c = direction > 0 ? j : shifts.cols - 1 - j;
                    const ptrdiff_t here = r * pitch + c;
                    for (const ptrdiff_t offset : neighbours) {
                        const ptrdiff_t there = here + direction * offset;
                        if (there < 0 || there >= all) continue;
                        const cv::Point shift = shifts.data[there];
                        if (shift == shifts.data[here]) continue;       // it has the distance to beat
                        const int x = c * step + shift.x, y = r * step + shift.y;
                        if (x < 0 || y < 0 || x > frame.cols - size || y > frame.rows - size) continue;
                        const uint32_t d = distance(r, c, y, x);
                        if (d >= grid.distances[size_t(here)]) continue;
                        grid.distances[size_t(here)] = d;
                        shifts.data[here] = shift;
                    }
                }
        }
    };

    template <class Work> static void with_tile(int tile, Work&& work) {
        switch (tile) {
        case 8: return work(std::integral_constant<int, 8>());
        case 16: return work(std::integral_constant<int, 16>());
        case 32: return work(std::integral_constant<int, 32>());
        default: return work(std::integral_constant<int, 64>());
        }
    }

    std::vector<cv::Mat> pyramid(const cv::Mat& image) const {
        std::vector<cv::Mat> images = {image};
        for (size_t i = 1; i < levels_.size(); ++i) {
            images.emplace_back();
            cv::pyrDown(images[i - 1], images[i], {levels_[i].cols, levels_[i].rows});
        }
        return images;
    }

    Grid grid(const MatchLevel& level) const {
        const int pitch = Rules::rows_adjoin ? level.tiles_x : levels_[0].tiles_x;
        const size_t size = size_t(pitch) * size_t(level.tiles_y);
        Grid made = {{}, std::vector<uint32_t>(size), std::vector<cv::Point>(size)};
        made.shifts = {made.memory.data(), level.tiles_y, level.tiles_x, pitch};
        return made;
    }

    // A coarse tile covers one of the finer level, or four. Those beyond it start without a shift.
    Grid finer(const Grid& coarse, const MatchLevel& from, const MatchLevel& to) const {
        Grid made = grid(to);
        const int each = from.tile == to.tile ? 2 : 1;
        for (int r = 0; r < each * from.tiles_y; ++r)
            for (int c = 0; c < each * from.tiles_x; ++c) made.shifts(r, c) = 2 * coarse.shifts(r / each, c / each);
        return made;
    }

    void give_to_cells(const Grid& tiles, View<cv::Point> cells) const {
        const int tile = levels_[0].tile, across = tile / 8, given = Rules::cells_given(tile);
        for (int r = 0; r < cells.rows; ++r)
            for (int c = 0; c < cells.cols; ++c) {
                const int ty = r / across, tx = c / across;
                const bool covered = r % across < given && c % across < given &&
                                     ty < tiles.shifts.rows && tx < tiles.shifts.cols;
                cells(r, c) = covered ? tiles.shifts(ty, tx) : cv::Point();
            }
    }

    std::vector<MatchLevel> levels_;
    std::vector<cv::Mat> reference_;
};
