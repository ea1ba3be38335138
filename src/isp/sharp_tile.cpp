#include "isp/sharp_tile.h"

#include "common/fixed_point.h"
#include "isp/bayer_window.h"

namespace {
// Into 12 bits or out of them. A level of fewer bits goes into the middle of its step, and whatever lies in that step
// comes back to it.
uint16_t convert_tile_bits(int sample, int from, int to) {
    constexpr int half = 2;
    const int level = from < to    ? 4 * sample + half
                      : from == to ? sample
                      : to == 12   ? (sample + half) >> 2
                                   : sample >> 2;
    return uint16_t(std::min(level, (1 << to) - 1));
}

void calc_tile_luma(SharpTile& tile, const SharpTables& t) {
    for (int y = 0; y < sharp_cells; ++y) {
        const uint16_t *const upper = tile.samples[2 * y], *const lower = tile.samples[2 * y + 1];
        for (int x = 0; x < sharp_cells; ++x) {
            const uint32_t sum = t.luma[0][upper[2 * x]] + t.luma[1][upper[2 * x + 1]] +
                                 t.luma[2][lower[2 * x]] + t.luma[3][lower[2 * x + 1]];
            tile.luma[y][x] = uint16_t(std::min(t.green_black + round_shift<18>(sum), 4095));
        }
    }
    for (int y = 0; y < sharp_cells; ++y) {
        const auto row = [&](int i) { return tile.luma[std::clamp(y + i, 0, sharp_cells - 1)]; };
        const uint16_t *const a = row(-2), *const b = row(-1), *const c = row(0), *const d = row(1), *const e = row(2);
        int32_t line[2 + sharp_cells + 2], *const sum = line + 2;
        for (int x = 0; x < sharp_cells; ++x) sum[x] = a[x] + b[x] + c[x] + d[x] + e[x];
        sum[-2] = sum[-1] = sum[0];
        sum[sharp_cells] = sum[sharp_cells + 1] = sum[sharp_cells - 1];
        for (int x = 0; x < sharp_cells; ++x) {
            const int32_t box = sum[x - 2] + sum[x - 1] + sum[x] + sum[x + 1] + sum[x + 2];
            tile.mean[y][x] = uint16_t(std::min(mul_q<12>(box, 4096 / 25), 4095));
        }
    }
}

// Dark samples go towards what they would be if their cell were grey.
void flatten_shadows(SharpTile& tile, const SharpTables& t) {
    for (int y = 0; y < sharp_window; ++y)
        for (int x = 0; x < sharp_window; ++x) {
            const int luma = tile.luma[y / 2][x / 2], site = 2 * (y & 1) + (x & 1);
            uint16_t& sample = tile.samples[y][x];
            const int grey = t.black[site] + mul_q<9>(luma - t.green_black, t.grey_gain[site]);
            sample = uint16_t(sample + mul_q<10>(grey - sample, t.shadow_weight[luma]));
        }
}

// Rises from 0 to 1 between two cells of a tile's window.
struct Ramp {
    int from, to;
    float operator()(int i) const {
        return from == to ? float(i >= from) : std::clamp(float(i - from) / float(to - from), 0.0f, 1.0f);
    }
};

// Where a tile lies along one side of the frame, whose middle part begins and ends an eighth from its borders.
struct TileSide {
    TileSide(int frame, int number)
        : begin(std::min(number * sharp_side, frame - sharp_side)),
          end(begin + sharp_side >= frame ? frame : std::min(begin + sharp_side, frame - sharp_side)),
          middle_begin(frame / 8), middle_end((frame & ~7) - frame / 8),
          first(number - middle_begin / sharp_side), last(number - middle_end / sharp_side) {}

    bool inside() const { return first > 0 && last < 0; }
    bool outside() const { return first < 0 || last > 0; }
    bool enters() const { return first == 0; }      // the middle part begins in this tile; otherwise it ends here

    // Over so many samples outside the middle part, upwards from left to right.
    Ramp ramp(int length) const {
        const int window = begin - sharp_margin;
        if (enters()) return {std::max(middle_begin - window - length, 0) / 2, (middle_begin - window) / 2};
        const int from = std::min(middle_end - window, sharp_side);
        return {from / 2, std::min(from + length, sharp_side) / 2};
    }

    int begin, end;                  // what the tile writes: no more than the next one leaves
    int middle_begin, middle_end;
    int first, last;                 // in tiles, from where the middle part begins and ends
};
constexpr int ramp_across = 64, ramp_down = 48;

using Gains = uint8_t[128];

// Each cell's gain takes the place of its luma. `weight` is that of the second table.
template <class Weight>
void apply_gains(SharpTile& tile, const SharpTables& t, const Gains& one, const Gains& two, Weight&& weight) {
    for (int y = 0; y < sharp_cells; ++y)
        for (int x = 0; x < sharp_cells; ++x) {
            const int level = tile.mean[y][x];
            const int detail = std::abs(tile.luma[y][x] - level) * t.detail_weight[level];
            const int i = detail < 510 ? (detail + 2) >> 2 : 127;
            const float w = weight(y, x);
            const int gain = int((1 - w) * float(one[i]) + w * float(two[i]));
            tile.luma[y][x] = uint16_t(gain + (i <= 59 ? t.boost[level] : 0));
        }
}

void apply_gain_map(SharpTile& tile, const SharpTables& t, const Gains& gains) {
    apply_gains(tile, t, gains, gains, [](int, int) { return 0.0f; });
}

void apply_gain_map_ramp(SharpTile& tile, const SharpTables& t, const TileSide& side, const Ramp& ramp, bool across) {
    const Gains& one = side.enters() ? t.gain_border : t.gain_centre;
    const Gains& two = side.enters() ? t.gain_centre : t.gain_border;
    apply_gains(tile, t, one, two, [&](int y, int x) { return ramp(across ? x : y); });
}

// The two ramps meet on the line from the middle part's corner outwards.
void apply_gain_map_corner(SharpTile& tile, const SharpTables& t, const TileSide& across, const TileSide& down) {
    const Ramp ramp_x = across.ramp(ramp_across), ramp_y = down.ramp(ramp_down);
    apply_gains(tile, t, t.gain_centre, t.gain_border, [&](int y, int x) {
        const int in_x = across.enters() ? x - ramp_x.from : ramp_x.to - x;
        const int in_y = down.enters() ? y - ramp_y.from : ramp_y.to - y;
        if (in_x <= 0 || in_y <= 0) return 1.0f;
        if (in_x > ramp_x.to - ramp_x.from && in_y > ramp_y.to - ramp_y.from) return 0.0f;
        if (ramp_down * in_x <= ramp_across * in_y) return across.enters() ? 1 - ramp_x(x) : ramp_x(x);
        return down.enters() ? 1 - ramp_y(y) : ramp_y(y);
    });
}

void choose_gains(SharpTile& tile, const SharpTables& t, const TileSide& across, const TileSide& down, bool by_place) {
    if (!by_place || (across.inside() && down.inside())) apply_gain_map(tile, t, t.gain_centre);
    else if (across.outside() || down.outside()) apply_gain_map(tile, t, t.gain_border);
    else if (down.inside()) apply_gain_map_ramp(tile, t, across, across.ramp(ramp_across), true);
    else if (across.inside()) apply_gain_map_ramp(tile, t, down, down.ramp(ramp_down), false);
    else apply_gain_map_corner(tile, t, across, down);
}

// Moves samples away from the mean of the nine of their colour around them.
void unsharp_bayer_box3(const SharpTile& tile, const SharpTables& t, int bits, Out16 out) {
    for (int row = 0; row < out.rows; ++row) {
        const int y = row + sharp_margin;
        const uint16_t* const in = tile.samples[y];
        const uint16_t *const above = tile.samples[y - 2], *const below = tile.samples[y + 2];
        int32_t sum[sharp_window];
        for (int x = 0; x < sharp_window; ++x) sum[x] = above[x] + in[x] + below[x];
        for (int col = 0; col < out.cols; ++col) {
            const int x = col + sharp_margin, limit = t.limit[2 * (y & 1) + (x & 1)];
            const int mean = std::min(mul_q<12>(sum[x - 2] + sum[x] + sum[x + 2], 4096 / 9), 4095);
            const int step = std::clamp(in[x] - mean, -limit, limit) * tile.luma[y / 2][x / 2];
            out(row, col) = convert_tile_bits(std::clamp((in[x] * 128 + step) >> 7, 0, 4095), 12, bits);
        }
    }
}
}

void raw_sharp_tile(const SharpFrame& frame, cv::Point number, SharpTile& tile) {
    const SharpTables& tables = frame.tables;
    const TileSide across(frame.source.cols, number.x), down(frame.source.rows, number.y);
    const cv::Point corner(across.begin - sharp_margin, down.begin - sharp_margin);
    fetch_window(frame.source, corner, {tile.samples[0], sharp_window, sharp_window},
                 [bits = frame.bits](int sample) { return convert_tile_bits(sample, bits, 12); });
    calc_tile_luma(tile, tables);
    if (frame.settings.shadow_strength > 0) flatten_shadows(tile, tables);
    choose_gains(tile, tables, across, down, frame.settings.centre_weighting);
    const cv::Rect written({across.begin, down.begin}, cv::Point(across.end, down.end));
    unsharp_bayer_box3(tile, tables, frame.bits, frame.destination.part(written));
}
