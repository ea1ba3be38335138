// Ratio-corrected demosaic. Green comes from its neighbours, scaled by the ratio of a low-pass; red and blue from their
// differences to green. Two directions are mixed by how much detail each one crosses.
//
// Where the tiles lie shows faintly in the result: their outer rows and columns count as 0.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>

#include "common/fixed_point.h"
#include "isp/demosaic_methods.h"
#include "isp/tiles.h"

namespace raw_engine {
namespace {
constexpr int tile = 256, margin = 9, step = tile - 2 * margin;   // px
constexpr int reach = 4;                                          // of a gradient
constexpr float epsilon = 1e-5f, least_detail = 1e-10f;

// From a place in a plane to its neighbours.
constexpr int right = 1, down = tile, falling = down + right, rising = down - right;

// How much the picture changes across a place, along a line.
inline float high_pass_square(const float* at, int d) {
    const float high = (at[-3 * d] - at[-d] - at[d] + at[3 * d]) - 3 * (at[-2 * d] + at[2 * d]) + 6 * at[0];
    return high * high;
}

// 0 … 1: how much of the detail lies along the first of two directions, and so how much the second one counts.
inline float discrimination(float first, float second) {
    first = std::max(first, least_detail);
    return first / (first + std::max(second, least_detail));
}

// The place's own or that of its diagonal neighbours, whichever is more decided.
inline float decided(const float* at) {
    const float own = at[0], around = 0.25f * (at[-falling] + at[-rising] + at[rising] + at[falling]);
    return std::abs(0.5f - own) < std::abs(0.5f - around) ? around : own;
}

// What the neighbour on one side suggests, and how much the picture changes on that side.
struct Guess {
    float value, gradient;
};

// Of two opposite sides the smoother one counts more.
inline float between(Guess one, Guess other) {
    return (other.gradient * one.value + one.gradient * other.value) / (one.gradient + other.gradient);
}

inline float mix(float first, float second, float of_second) { return first + of_second * (second - first); }

inline Guess guess_green(const float* cfa, const float* low, int d) {
    return {.value = cfa[d] * (2 * low[0]) / (low[0] + epsilon + low[2 * d]),
            .gradient = epsilon + std::abs(cfa[d] - cfa[-d]) + std::abs(cfa[0] - cfa[2 * d]) +
                        std::abs(cfa[d] - cfa[3 * d]) + std::abs(cfa[2 * d] - cfa[4 * d])};
}

// Red or blue at a place, from its differences to green along two directions.
template <int first, int second>
[[gnu::always_inline]] inline float colour_from(const float* colour, const float* greens, float share_of_second) {
    const auto guess = [&](int d) {
        const float across = std::abs(colour[d] - colour[-d]), beyond = std::abs(colour[d] - colour[3 * d]);
        const float of_green = std::abs(greens[0] - greens[2 * d]);
        constexpr bool straight = first == down;   // floats are added in an order of their own there
        return Guess{colour[d] - greens[d],
                     straight ? epsilon + of_green + across + beyond : epsilon + across + beyond + of_green};
    };
    return greens[0] +
           mix(between(guess(-first), guess(first)), between(guess(-second), guess(second)), share_of_second);
}

// Tiles begin at even places, so they have the pattern of the frame.
class Tile {
public:
    void demosaic(In16 raw, Mosaic mosaic, View<cv::Vec3w> out) {
        rows_ = raw.rows;
        cols_ = raw.cols;
        mosaic_ = mosaic;
        std::memset(&planes_, 0, sizeof planes_);   // steps read entries that none has written
        load(raw);
        compare_columns_with_rows();
        find_green();
        compare_diagonals();
        find_red_and_blue();
        store(out);
    }

private:
    // Writes value(place) to every second place of a row, from one column on and short of the tile's edge by a rim.
    // The values are collected first: the compiler then works out several at a time.
    template <class Value> void every_second(float* plane, int y, int first, int rim, Value&& value) {
        const int begin = y * tile + first, count = (cols_ - rim - first + 1) / 2;
        float values[tile / 2];
        for (int i = 0; i < count; ++i) values[i] = value(begin + 2 * i);
        for (int i = 0; i < count; ++i) plane[begin + 2 * i] = values[i];
    }

    void load(In16 raw) {
        for (int y = 0; y < rows_; ++y) {
            std::ranges::copy(raw.row(y), planes_.cfa + y * tile);
            for (int x = 0; x < 2; ++x)
                every_second(planes_.rgb[mosaic_.colour(y, x)], y, x, 0, [&](int i) { return planes_.cfa[i]; });
        }
    }

    void compare_columns_with_rows() {
        float vertical[3][tile], horizontal[tile];   // the former of the last three rows
        for (int y = reach - 1; y <= rows_ - reach; ++y) {
            const float* const cfa = planes_.cfa + y * tile;
            for (int x = reach; x < cols_ - reach; ++x) vertical[y % 3][x] = high_pass_square(cfa + x, down);
            const int middle = y - 1;
            if (middle < reach) continue;
            for (int x = reach - 1; x <= cols_ - reach; ++x) horizontal[x] = high_pass_square(cfa - down + x, right);
            const float *const above = vertical[(y - 2) % 3], *const here = vertical[middle % 3];
            const float* const below = vertical[y % 3];
            for (int x = reach; x < cols_ - reach; ++x)
                planes_.for_rows[middle * tile + x] = discrimination(
                    above[x] + here[x] + below[x], horizontal[x - 1] + horizontal[x] + horizontal[x + 1]);
        }
    }

    void find_green() {
        constexpr int low_rim = reach - 2;
        for (int y = low_rim; y < rows_ - low_rim; ++y)
            every_second(planes_.low_pass, y, mosaic_.first_coloured(y, low_rim), low_rim, [&](int i) {
                const float* const at = planes_.cfa + i;
                return at[0] + 0.5f * (at[-down] + at[down] + at[-right] + at[right]) +
                       0.25f * (at[-falling] + at[-rising] + at[rising] + at[falling]);
            });
        for (int y = reach; y < rows_ - reach; ++y)
            every_second(planes_.rgb[green], y, mosaic_.first_coloured(y, reach), reach, [&](int i) {
                const float *const cfa = planes_.cfa + i, *const low = planes_.low_pass + i;
                return mix(between(guess_green(cfa, low, -down), guess_green(cfa, low, down)),
                           between(guess_green(cfa, low, -right), guess_green(cfa, low, right)),
                           decided(planes_.for_rows + i));
            });
    }

    // Detail along the diagonals is measured at odd columns only, and stands for the pair.
    void compare_diagonals() {
        constexpr int rim = reach - 1;
        for (int y = rim; y < rows_ - rim; ++y)
            for (int pair = rim / 2; pair < (cols_ - rim) / 2; ++pair) {
                const float* const at = planes_.cfa + y * tile + 2 * pair + 1;
                planes_.falling_detail[y][pair] = high_pass_square(at, falling);
                planes_.rising_detail[y][pair] = high_pass_square(at, rising);
            }
        const auto &falls = planes_.falling_detail, &rises = planes_.rising_detail;
        for (int y = reach; y < rows_ - reach; ++y)
            for (int x = mosaic_.first_coloured(y, reach); x < cols_ - reach; x += 2) {
                const int pair = x / 2, left = (x - 1) / 2;
                planes_.for_rising[y * tile + x] =
                    discrimination(falls[y - 1][left] + falls[y][pair] + falls[y + 1][left + 1],
                                   rises[y - 1][left + 1] + rises[y][pair] + rises[y + 1][left]);
            }
    }

    // Each at the samples of the other first, then both at the green ones.
    void find_red_and_blue() {
        const float* const greens = planes_.rgb[green];
        for (int y = reach; y < rows_ - reach; ++y) {
            float* const colour = planes_.rgb[opposite(mosaic_.colour_of_row(y))];
            every_second(colour, y, mosaic_.first_coloured(y, reach), reach, [&](int i) {
                return colour_from<falling, rising>(colour + i, greens + i, decided(planes_.for_rising + i));
            });
        }
        for (int y = reach; y < rows_ - reach; ++y)
            for (float* const colour : {planes_.rgb[red], planes_.rgb[blue]})
                every_second(colour, y, mosaic_.first_green(y, reach), reach, [&](int i) {
                    return colour_from<down, right>(colour + i, greens + i, decided(planes_.for_rows + i));
                });
    }

    void store(View<cv::Vec3w> out) const {
        for (int y = margin; y < rows_ - margin; ++y)
            for (int x = margin; x < cols_ - margin; ++x)
                for (int c = red; c <= blue; ++c) out(y, x)[c] = to_int<uint16_t>(planes_.rgb[c][y * tile + x] + 0.5f);
    }

    using Plane = float[tile * tile];
    struct {
        Plane cfa, rgb[3];             // the samples, and the result
        Plane low_pass;                // at red and blue samples
        Plane for_rows, for_rising;    // discriminations: against columns, and against the falling diagonal
        float falling_detail[tile][tile / 2], rising_detail[tile][tile / 2];
    } planes_;
    int rows_, cols_;
    Mosaic mosaic_;
};
}

void RCD_Demosaic::run_demosic() {
    const auto tiles_along = [](int side) { return (side - 2 * margin + step - 1) / step; };
    const int across = tiles_along(width), tiles = across * tiles_along(height);
    auto scratch = scratch_for_workers([] { return std::make_unique<Tile>(); });
    each_tile(tiles, scratch, [&](int number, const std::unique_ptr<Tile>& mine) {
        const cv::Point corner = cv::Point(number % across, number / across) * step;
        const cv::Rect part = cv::Rect(corner, cv::Size(tile, tile)) & cv::Rect(0, 0, width, height);
        mine->demosaic(raw.part(part), mosaic, out.part(part));
    });
    fill_border_from_raw(margin);
}

}
