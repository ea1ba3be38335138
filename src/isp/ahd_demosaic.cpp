// Adaptive homogeneity-directed demosaic (Hirakawa and Parks). Each tile is interpolated twice, along its rows and
// along its columns; a pixel takes the candidate in which more of its neighbours look like it, in CIELab.
#include <algorithm>
#include <cmath>
#include <memory>

#include "isp/demosaic_methods.h"
#include "isp/tiles.h"

namespace raw_engine {
namespace {
constexpr int tile = 256;    // px
constexpr int origin = 2;    // of the first tile: green reaches that far
constexpr int overlap = 3;   // on each side: every step after green needs one more pixel around it
constexpr int step = tile - 2 * overlap, border = origin + overlap;

constexpr float lab_matrix[3][3] = {   // X, Y and Z of R, G and B
    {0.68060988f, 0.035153762f, 0.28423622f},
    {0.24833427f, 0.71661061f, 0.035055108f},
    {0.10779013f, -0.50595957f, 1.3984483f},
};

// The cube root of CIELab, for 16 bits.
const float* lab_curve_table() {
    static const std::vector<float> table = [] {
        std::vector<float> curve(UINT16_MAX + 1);
        for (size_t i = 0; i < curve.size(); ++i) {
            const double share = double(i) / UINT16_MAX;
            curve[i] = float(share > 0.008856 ? std::pow(share, 1 / 3.0) : double(7.787f) * share + 16 / 116.0);
        }
        return curve;
    }();
    return table.data();
}

template <class T> using Plane = T[tile][tile];

struct Candidate {
    Plane<uint16_t> rgb[3];
    Plane<int16_t> L, a, b;   // Q6
    Plane<uint8_t> alike;     // of the four neighbours
};

struct Scratch {
    Candidate along_rows, along_columns;
    Plane<int32_t> above_green;   // how far each sample is
};

int clipped(int value) { return std::clamp(value, 0, int{UINT16_MAX}); }

// Tiles begin at even places, so they have the pattern of the frame.
void find_green(In16 raw, Mosaic mosaic, ptrdiff_t direction, Candidate& candidate, Plane<int32_t>& above_green) {
    for (int y = 0; y < raw.rows; ++y) {
        const uint16_t* const sample = &raw(y, 0);
        const int coloured = mosaic.first_coloured(y, 0);
        for (int x = 0; x < raw.cols; ++x) {   // working it out everywhere keeps the loop free of branches
            const int own = sample[x], guess = green_along(sample + x, direction);
            const int level = (x & 1) == coloured ? guess : own;
            candidate.rgb[green][y][x] = uint16_t(level);
            above_green[y][x] = own - level;
        }
    }
}

void find_red_and_blue(int y, int cols, Mosaic mosaic, const Plane<int32_t>& above_green, Candidate& candidate) {
    const int32_t *const up = above_green[y - 1], *const here = above_green[y], *const down = above_green[y + 1];
    const int coloured = mosaic.first_coloured(y, 0), colour = mosaic.colour_of_row(y);
    const uint16_t* const greens = candidate.rgb[green][y];
    uint16_t *const of_row = candidate.rgb[colour][y], *const other = candidate.rgb[opposite(colour)][y];
    for (int x = 1; x < cols - 1; ++x) {
        const int own = here[x], beside = (here[x - 1] + here[x + 1]) >> 1, vertical = (up[x] + down[x]) >> 1;
        const int diagonal = (up[x - 1] + up[x + 1] + down[x - 1] + down[x + 1] + 1) >> 2;
        const bool at_green = (x & 1) != coloured;
        of_row[x] = uint16_t(clipped(greens[x] + (at_green ? beside : own)));
        other[x] = uint16_t(clipped(greens[x] + (at_green ? vertical : diagonal)));
    }
}

void rgb_to_lab(int y, int cols, Candidate& candidate) {
    const float* const curve = lab_curve_table();
    const uint16_t *const r = candidate.rgb[red][y], *const g = candidate.rgb[green][y];
    const uint16_t* const b = candidate.rgb[blue][y];
    float curved[3][tile];   // X, Y and Z
    for (int k = 0; k < 3; ++k) {
        const float* const of = lab_matrix[k];
        int level[tile];
        for (int x = 1; x < cols - 1; ++x) level[x] = clipped(int(of[0] * r[x] + 0.5f + of[1] * g[x] + of[2] * b[x]));
        for (int x = 1; x < cols - 1; ++x) curved[k][x] = curve[level[x]];
    }
    for (int x = 1; x < cols - 1; ++x) {
        candidate.L[y][x] = int16_t((116 * curved[1][x] - 16) * 64);
        candidate.a[y][x] = int16_t((curved[0][x] - curved[1][x]) * (500 * 64));
        candidate.b[y][x] = int16_t((curved[1][x] - curved[2][x]) * (200 * 64));
    }
}

// From a pixel to another one. That of colour is a square, and needs all 32 bits.
struct Distance {
    uint32_t light, colour;

    [[gnu::always_inline]] Distance(const Candidate& in, int y, int x, int other_y, int other_x) {
        const uint32_t in_a = uint32_t(in.a[y][x] - in.a[other_y][other_x]);
        const uint32_t in_b = uint32_t(in.b[y][x] - in.b[other_y][other_x]);
        light = uint32_t(std::abs(in.L[y][x] - in.L[other_y][other_x]));
        colour = in_a * in_a + in_b * in_b;
    }
};

struct Neighbours {
    Distance left, right, up, down;

    [[gnu::always_inline]] Neighbours(const Candidate& in, int y, int x)
        : left(in, y, x, y, x - 1), right(in, y, x, y, x + 1), up(in, y, x, y - 1, x), down(in, y, x, y + 1, x) {}

    uint8_t within(uint32_t light, uint32_t colour) const {
        const auto near = [&](Distance to) { return int(to.light <= light) & int(to.colour <= colour); };
        return uint8_t(near(left) + near(right) + near(up) + near(down));
    }
};

// Alike is what differs no more than the smoother candidate does along its own direction.
void count_alike(int y, int cols, Scratch& scratch) {
    for (int x = 2; x < cols - 2; ++x) {
        const Neighbours rows(scratch.along_rows, y, x), columns(scratch.along_columns, y, x);
        const auto limit = [](uint32_t left, uint32_t right, uint32_t up, uint32_t down) {
            return std::min(std::max(left, right), std::max(up, down));
        };
        const uint32_t light = limit(rows.left.light, rows.right.light, columns.up.light, columns.down.light);
        const uint32_t colour = limit(rows.left.colour, rows.right.colour, columns.up.colour, columns.down.colour);
        scratch.along_rows.alike[y][x] = rows.within(light, colour);
        scratch.along_columns.alike[y][x] = columns.within(light, colour);
    }
}

void choose(int y, const Scratch& scratch, View<cv::Vec3w> out) {
    const Candidate &rows = scratch.along_rows, &columns = scratch.along_columns;
    int lead[tile];   // of the columns' candidate, over three rows
    for (int x = overlap - 1; x <= out.cols - overlap; ++x) {
        lead[x] = 0;
        for (int row = y - 1; row <= y + 1; ++row) lead[x] += columns.alike[row][x] - rows.alike[row][x];
    }
    uint16_t* const pixels = reinterpret_cast<uint16_t*>(&out(y, 0));
    for (int x = overlap; x < out.cols - overlap; ++x) {
        const int around = lead[x - 1] + lead[x] + lead[x + 1];
        const int halves = 1 + (around > 0) - (around < 0);   // that come from the columns' candidate
        for (int c = red; c <= blue; ++c)
            pixels[3 * x + c] = uint16_t((halves * columns.rgb[c][y][x] + (2 - halves) * rows.rgb[c][y][x]) >> 1);
    }
}

void demosaic_tile(In16 raw, Mosaic mosaic, Scratch& scratch, View<cv::Vec3w> out) {
    const auto interpolate = [&](ptrdiff_t direction, Candidate& candidate) {
        find_green(raw, mosaic, direction, candidate, scratch.above_green);
        for (int y = 1; y < raw.rows - 1; ++y) {
            find_red_and_blue(y, raw.cols, mosaic, scratch.above_green, candidate);
            rgb_to_lab(y, raw.cols, candidate);
        }
    };
    interpolate(1, scratch.along_rows);
    interpolate(raw.pitch, scratch.along_columns);
    for (int y = 2; y < raw.rows - 2; ++y) count_alike(y, raw.cols, scratch);
    for (int y = overlap; y < raw.rows - overlap; ++y) choose(y, scratch, out);
}
}

void AHD_Demosaic::run_demosic() {
    fill_border(border);
    const auto tiles_along = [](int side) { return (side - 2 * border + step - 1) / step; };
    const int across = tiles_along(width), down = tiles_along(height);
    const cv::Rect inside(origin, origin, width - 2 * origin, height - 2 * origin);
    auto scratch = scratch_for_workers([] { return std::make_unique<Scratch>(); });
    each_tile(across * down, scratch, [&](int number, const std::unique_ptr<Scratch>& mine) {
        const cv::Point corner = inside.tl() + cv::Point(number % across, number / across) * step;
        const cv::Rect part = cv::Rect(corner, cv::Size(tile, tile)) & inside;
        demosaic_tile(raw.part(part), mosaic, *mine, out.part(part));
    });
}

}
