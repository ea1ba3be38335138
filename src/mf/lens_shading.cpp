#include "mf/lens_shading.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "common/dump.h"
#include "common/fixed_point.h"
#include "common/parallel.h"

namespace {
// A gain in Q10 with a limit for what it gives. Samples that reach the limit are cut before they are multiplied, so
// that 32 bits are enough for any gain.
struct LimitedGain {
    uint32_t gain, limit, most;

    LimitedGain(float gain_q10, uint32_t limit)
        : gain(uint32_t(std::max(to_int(gain_q10), 0))), limit(limit), most(quotient(limit << 10, gain) + 1) {}
    uint32_t operator()(uint32_t v) const { return std::min((std::min(v, most) * gain + 512) >> 10, limit); }
};

// Where the samples of one axis lie in the grid: between two of its cells, with weights that add up to 256.
struct GridPlace {
    int cell;
    uint32_t weight, next_weight;
};

std::vector<GridPlace> places(int samples, int cells) {
    std::vector<GridPlace> axis;
    for (int i = 0; i < samples; ++i) {
        const double at = (i + 0.5) * (cells - 1) / samples, cell = std::floor(at);
        const uint32_t weight = uint32_t((cell + 1 - at) * 256);
        axis.push_back({int(cell), weight, 256 - weight});
    }
    return axis;
}

void interpolate(const std::vector<uint16_t>& grid, cv::Size cells, Out16 plane) {
    const std::vector<GridPlace> down = places(plane.rows, cells.height), across = places(plane.cols, cells.width);
    parallel_bands(plane.rows, [&](int from, int to) {
        std::vector<uint32_t> line(size_t(cells.width));
        for (int y = from; y < to; ++y) {
            const uint16_t* const upper = &grid[size_t(down[size_t(y)].cell * cells.width)];
            for (int i = 0; i < cells.width; ++i)
                line[size_t(i)] = down[size_t(y)].weight * upper[i] + down[size_t(y)].next_weight * upper[i + cells.width];
            uint16_t* const out = &plane(y, 0);
            for (int x = 0; x < plane.cols; ++x) {
                const GridPlace& at = across[size_t(x)];
                out[x] = uint16_t((line[size_t(at.cell)] * at.weight + line[size_t(at.cell) + 1] * at.next_weight) >> 16);
            }
        }
    });
}
}

GainPlanes gain_planes(uint16_t* block, cv::Size frame) {
    const int rows = frame.height / 2, cols = frame.width / 2;
    GainPlanes planes;
    for (Out16& plane : planes) {
        plane = {block, rows, cols};
        block += ptrdiff_t(rows) * cols;
    }
    return planes;
}

void lsc_rescale(_tag_NOR_LenshadingTable& lsc, const GainPlanes& planes, int pattern, const float* gains, float strength) {
    const int Ws = lsc.i32LSCWidth, Hs = lsc.i32LSCHeight;
    INVARIANT(Ws * Hs <= 1024);
    if (lsc.bEnableLSC)
        for (auto& table : lsc.flscTable)
            for (int i = 0; i < Ws * Hs; ++i) {
                INVARIANT(table[i] > 0);
                table[i] = strength * (table[i] - 1) + 1;
            }

    if (!is_bayer_pattern(pattern)) pattern = QBP_RGGB;
    for (const Channel c : {channel_r, channel_gr, channel_gb, channel_b}) {
        const Out16 plane = planes[size_t(site_of(pattern, c))];
        const float gain = gains[colour_of(c)];
        if (lsc.bEnableLSC) {
            const float* const table = lsc.flscTable[c == channel_gb ? channel_gr : c];   // both greens share one grid
            std::vector<uint16_t> grid;
            for (int i = 0; i < Ws * Hs; ++i) grid.push_back(to_int<uint16_t>(table[i] * 1024 * gain));
            interpolate(grid, {Ws, Hs}, plane);
        } else {
            for (int y = 0; y < plane.rows; ++y) std::ranges::fill(plane.row(y), to_int<uint16_t>(gain * 1024));
        }
    }
    for (int site = 0; site < 4; ++site) {
        const Out16& plane = planes[size_t(site)];
        save_mat_dump_scaled(cv::Mat(plane.rows, plane.cols, CV_16UC1, plane.data), 1, "%s/shadingImg_%d.jpg", dump_prefix, site);
    }
}

void apply_lsc_digitalgain(const _tag_RAWImage& raw, const GainPlanes& planes) {
    if (!is_bayer_pattern(raw.bayer))
        error_occurs("Bad argument", __func__, __FILE__, __LINE__, cv::format("Unknown raw format  %d\n", raw.bayer).c_str());
    const int white = (1 << raw.bitDepth) - 1;
    const Out16 frame = samples(raw);
    parallel_rows(frame.rows / 2 * 2, [&](int y) {
        uint16_t* const row = &frame(y, 0);
        for (int column = 0; column < 2; ++column) {
            const int site = 2 * (y & 1) + column;
            const int black = raw.blackLevel[channel_at(raw.bayer, site)];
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
        std::ranges::transform(in.row(y), out.row(y).begin(), [&](uint16_t v) { return uint16_t(scaled(v)); });
    });
}
