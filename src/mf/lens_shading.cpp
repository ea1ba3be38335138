/*
 * Turns a coarse grid of shading gains into one gain per sample, and applies gains to frames in
 * integer arithmetic. Both ways to expand the grid go through interpolate, which multiplies in the
 * white balance before it blends between cells; they differ in rounding, layout and which grid the
 * second green uses. The planes are indexed by site, 2 * row + column within a cell, and
 * apply_lsc_digitalgain reads them the same way, so they must be filled before it runs.
 */
#include "mf/lens_shading.h"

#include <algorithm>
#include <vector>

#include "common/dump.h"
#include "common/fixed_point.h"
#include "common/parallel.h"

namespace {
// A gain in Q10 with a limit for what it gives. Samples that reach the limit are cut before they are multiplied, so
// that 32 bits are enough for any gain.
struct LimitedGain {
    // Members are initialised in this order, and most is worked out from gain, so gain has to come
    // first.
    uint32_t gain, limit, most;

    // The 1 on top makes up for a quotient that was rounded down. With a limit of 1023 and a gain
    // of 2048, a cut at 511 would give 1022 and never reach the limit; 512 does.
    LimitedGain(float gain_q10, uint32_t limit)
        : gain(uint32_t(std::max(to_int(gain_q10), 0))), limit(limit), most(quotient(limit << 10, gain) + 1) {}
    // The outer minimum is still needed, because a sample cut at most can land just above the
    // limit.
    uint32_t operator()(uint32_t v) const { return std::min((std::min(v, most) * gain + 512) >> 10, limit); }
};

// Where the samples of one axis lie in the grid: between two of its cells, with weights that add up to 256.
struct GridPlace {
    int cell, next_cell;
    uint32_t weight, next_weight;
};

// The two orders round differently, which changes some weights at one size in twenty.
enum class Order { multiply_first, divide_first };

// The centres of the samples are spread over the span from the first cell to the last. With 8
// samples and 3 cells, sample 0 lies at 0.125 and gets the weights 224 and 32. A single cell gives
// position 0 with weight 256, and next_cell then stays on that cell instead of leaving the grid.
std::vector<GridPlace> places(int samples, int cells, Order order) {
    const double span = cells - 1;
    std::vector<GridPlace> axis;
    for (int i = 0; i < samples; ++i) {
        const double at = order == Order::multiply_first ? (i + 0.5) * span / samples : span / samples * (i + 0.5);
        const int cell = int(at);
        const uint32_t weight = uint32_t((cell + 1 - at) * 256);
        axis.push_back({cell, std::min(cell + 1, cells - 1), weight, 256 - weight});
    }
    return axis;
}

// The gains of one table times a white-balance gain; without a grid, the latter alone. Those of a row of the plane
// lie `step` samples apart.
template <int step>
void interpolate(const _tag_NOR_LenshadingTable& lsc, Channel table, float gain, Order order, Out16 plane) {
    const cv::Size cells = lsc.bEnableLSC ? cv::Size(lsc.i32LSCWidth, lsc.i32LSCHeight) : cv::Size(1, 1);
    INVARIANT(!cells.empty());
    cv::Mat1w grid(cells);
    for (int i = 0; i < cells.area(); ++i)
        grid(i) = to_int<uint16_t>((lsc.bEnableLSC ? lsc.flscTable[table][i] : 1) * 1024 * gain);

    const std::vector<GridPlace> down = places(plane.rows, cells.height, order);
    const std::vector<GridPlace> across = places(plane.cols, cells.width, order);
    parallel_bands(plane.rows, [&](int from, int to) {
        // Holds one grid row already blended vertically, so that each sample below needs only two
        // products. It belongs to one band and isn't shared.
        std::vector<uint32_t> between_rows(size_t(cells.width));
        uint32_t* const line = between_rows.data();
        for (int y = from; y < to; ++y) {
            const GridPlace& row = down[size_t(y)];
            for (int i = 0; i < cells.width; ++i)
                line[i] = row.weight * grid(row.cell, i) + row.next_weight * grid(row.next_cell, i);
            uint16_t* const out = &plane(y, 0);
            for (int x = 0; x < plane.cols; ++x) {
                const GridPlace& at = across[size_t(x)];
                // Both pairs of weights add up to 256, so the sum is at most 65535 * 65536, which
                // just fits into 32 unsigned bits. The shift takes both weights out again.
                out[step * x] = uint16_t((line[at.cell] * at.weight + line[at.next_cell] * at.next_weight) >> 16);
            }
        }
    });
}
}

// The planes point into the block, which has to outlive them. Odd sides are rounded down.
GainPlanes gain_planes(uint16_t* block, cv::Size frame) {
    const int rows = frame.height / 2, cols = frame.width / 2;
    GainPlanes planes;
    for (Out16& plane : planes) {
        plane = {block, rows, cols};
        block += ptrdiff_t(rows) * cols;
    }
    return planes;
}

void lsc_rescale(_tag_NOR_LenshadingTable& lsc, const GainPlanes& planes, int pattern, const float* gains,
                 float strength) {
    const int Ws = lsc.i32LSCWidth, Hs = lsc.i32LSCHeight;
    INVARIANT(Ws * Hs <= 1024);
    if (lsc.bEnableLSC)
        for (auto& table : lsc.flscTable)
            for (int i = 0; i < Ws * Hs; ++i) {
                INVARIANT(table[i] > 0);
                // Moves the gain towards 1: a strength of 0.5 turns 1.8 into 1.4. The table itself
                // changes, so a second call would start from 1.4.
                table[i] = strength * (table[i] - 1) + 1;
            }

    // Unlike in lsc_resize, the white-balance gains still apply after this fallback.
    if (!is_bayer_pattern(pattern)) pattern = QBP_RGGB;
    for (const Channel c : {channel_r, channel_gr, channel_gb, channel_b}) {
        const Channel table = c == channel_gb ? channel_gr : c;   // both greens share one grid
        interpolate<1>(lsc, table, gains[colour_of(c)], Order::multiply_first, planes[size_t(site_of(pattern, c))]);
    }
    for (int site = 0; site < 4; ++site) {
        const Out16& plane = planes[size_t(site)];
        save_mat_dump_scaled(cv::Mat(plane.rows, plane.cols, CV_16UC1, plane.data), 1, "%s/shadingImg_%d.jpg",
                             dump_prefix, site);
    }
}

void lsc_resize(const _tag_NOR_LenshadingTable& lsc, Out16 mosaic, int pattern, const float* gains) {
    const int64_t Ws = lsc.i32LSCWidth, Hs = lsc.i32LSCHeight;
    INVARIANT(Ws * Hs <= 1024);
    // Below this size the sites of the second row or column have no sample to point at.
    if (mosaic.rows < 2 || mosaic.cols < 2) return;
    const bool known = is_bayer_pattern(pattern);
    for (int site = 0; site < 4; ++site) {
        const Channel c = channel_at(known ? pattern : QBP_RGGB, site);
        // Twice the pitch skips the rows of the other sites, and the step of 2 in interpolate
        // skips their columns.
        const Out16 sites(&mosaic(row_of(site), column_of(site)), mosaic.rows / 2, mosaic.cols / 2, 2 * mosaic.pitch);
        interpolate<2>(lsc, c, known ? gains[colour_of(c)] : 1, Order::divide_first, sites);
    }
}

void apply_lsc_digitalgain(const _tag_RAWImage& raw, const GainPlanes& planes) {
    if (!is_bayer_pattern(raw.bayer))
        error_occurs("Bad argument", __func__, __FILE__, __LINE__,
                     cv::format("Unknown raw format  %d\n", raw.bayer).c_str());
    const int white = (1 << raw.bitDepth) - 1;
    const Out16 frame = samples(raw);
    parallel_rows(frame.rows / 2 * 2, [&](int y) {
        uint16_t* const row = &frame(y, 0);
        for (int column = 0; column < 2; ++column) {
            const int site = 2 * (y & 1) + column;
            const int black = raw.blackLevel[channel_at(raw.bayer, site)];
            // Stretches what is left above black back to full range. With 10 bits, black 64 and an
            // ISP gain of 1, the gain is 1092, and 959 becomes 1023 again. The limit is 65535
            // rather than white, so that a shading gain below 1 can still bring bright samples
            // back into range; the product with the shading gain fits into 32 bits.
            const LimitedGain stretched(raw.ispGain * float(white * 1024) / float(std::max(white - black, 1)), 65535);
            const uint16_t* const shading = &planes[size_t(site)](y / 2, 0);
            for (int x = 0; x < frame.cols / 2; ++x) {
                uint16_t& sample = row[2 * x + column];
                const uint32_t light = stretched(uint32_t(std::max(sample - black, 0)));
                sample = uint16_t(std::min((light * shading[x]) >> 10, uint32_t(white)));
            }
        }
    });
}

void scaleRaw(const cv::Mat& src, const cv::Mat& dst, int depth, float factor) {
    const LimitedGain scaled(factor * 1024 + 0.5f, (1u << depth) - 1);
    const In16 in = src;
    const Out16 out = dst;
    parallel_rows(in.rows, [&](int y) {
        // Each result depends only on the sample at the same place, which is why working in place
        // is possible.
        std::ranges::transform(in.row(y), out.row(y).begin(), [&](uint16_t v) { return uint16_t(scaled(v)); });
    });
}
