#include "mf/raw_warp.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "common/fixed_point.h"
#include "common/parallel.h"

namespace {
constexpr int block = 16;

// How much the four centres around a place count there, in 1/64: above left, above right, below left, below right.
// Rows of cells count from the upper centres, samples from the left ones.
using Weights = std::array<std::array<uint32_t, block>, 4>;
constexpr std::array<Weights, 8> weights = [] {
    std::array<Weights, 8> weights = {};
    for (int i = 0; i < 8; ++i)
        for (int x = 0; x < block; ++x) {
            const int k = x / 2, below = 2 * i + 1, right = 2 * k + 1;       // in half cells, of 16
            const auto part = [](int a, int b) { return uint32_t((a * b + 2) / 4); };
            const uint32_t a = part(16 - below, 16 - right), b = part(16 - below, right), c = part(below, 16 - right);
            weights[i][0][x] = a;
            weights[i][1][x] = b;
            weights[i][2][x] = c;
            weights[i][3][x] = 64 - a - b - c;
        }
    return weights;
}();

struct Offset {
    int x, y;
    bool operator==(const Offset&) const = default;
};

// Samples side by side that lie between four centres: above left, above right, below left, below right. Spans whose
// centres have one and the same offset are joined.
struct Span {
    int x, width;
    Offset offsets[4];
    bool uniform() const { return offsets[0] == offsets[1] && offsets[0] == offsets[2] && offsets[0] == offsets[3]; }
};

struct Warp {
    In16 src;
    Out16 dst;
    View<const int32_t> grid_x, grid_y;

    Offset offset(int r, int c) const { return {grid_x(r, c), grid_y(r, c)}; }

    // Where the samples come from that belong to `width` ones from (x, y) on.
    const uint16_t* displaced(int y, int x, Offset offset, int width) const {
        return &src(std::clamp(y + offset.y, 0, src.rows - 2), std::clamp(x + offset.x, 0, src.cols - width));
    }

    std::vector<Span> spans_between(int above, int below) const {
        std::vector<Span> spans;
        const auto inside = [&](const Span& span) {
            const int from = span.x + span.offsets[0].x;
            return from >= 0 && from + span.width <= src.cols;
        };
        for (int x = block / 2, left = 0; x < dst.cols - block; x += block, ++left) {
            const int right = std::min(left + 1, grid_x.cols - 1);
            const Span span = {x, block,
                               {offset(above, left), offset(above, right), offset(below, left), offset(below, right)}};
            const bool joins = !spans.empty() && span.uniform() && spans.back().uniform() &&
                               span.offsets[0] == spans.back().offsets[0];
            if (joins && inside(span) && inside(spans.back())) spans.back().width += block;
            else spans.push_back(span);
        }
        return spans;
    }

    void copy(int y, const Span& span) const {
        const uint16_t* const from = displaced(y, span.x, span.offsets[0], span.width);
        for (int i = 0; i < 2; ++i) std::copy_n(from + i * src.pitch, span.width, &dst(y + i, span.x));
    }

    void blend(int y, const Span& span, const Weights& weight) const {
        const uint16_t* from[4];
        for (int i = 0; i < 4; ++i) from[i] = displaced(y, span.x, span.offsets[i], block);
        for (int i = 0; i < 2; ++i) {
            uint16_t* const to = &dst(y + i, span.x);
            const ptrdiff_t line = i * src.pitch;
            for (int x = 0; x < block; ++x)
                to[x] = uint16_t((weight[0][x] * from[0][line + x] + weight[1][x] * from[1][line + x] +
                                  weight[2][x] * from[2][line + x] + weight[3][x] * from[3][line + x] + 32) >> 6);
        }
    }

    // Left of the first centres or right of the last ones: only those above and below count. `lower` in 1/64.
    void blend_side(int y, int from, int to, Offset above, Offset below, uint32_t lower) const {
        for (int x = from; x < to; x += 2) {
            const uint16_t *const a = displaced(y, x, above, 2), *const b = displaced(y, x, below, 2);
            for (int i = 0; i < 2; ++i)
                for (int k = 0; k < 2; ++k)
                    dst(y + i, x + k) =
                        uint16_t(((64 - lower) * a[i * src.pitch + k] + lower * b[i * src.pitch + k] + 32) >> 6);
        }
    }

    // Eight rows of cells between two rows of centres. Band 0 is the half above the first ones.
    void band(int band) const {
        const int above = std::clamp(band - 1, 0, grid_x.rows - 1), below = std::min(band, grid_x.rows - 1);
        const int last = grid_x.cols - 1;
        const std::vector<Span> spans = spans_between(above, below);
        const int end = spans.empty() ? block / 2 : spans.back().x + spans.back().width;
        for (int row = 0; row < 8; ++row) {
            const int y = 2 * (8 * band + row - 4);
            if (y < 0 || y > dst.rows - 2) continue;
            const uint32_t lower = uint32_t(4 + 8 * row);
            blend_side(y, 0, block / 2, offset(above, 0), offset(below, 0), lower);
            for (const Span& span : spans) span.uniform() ? copy(y, span) : blend(y, span, weights[row]);
            blend_side(y, end, dst.cols, offset(above, last), offset(below, last), lower);
        }
    }
};
}

void get_homo_offset(const Homography& homo, cv::Mat& offsetX, cv::Mat& offsetY) {
    INVARIANT(offsetX.type() == ((5) | ((1 - 1) << 3)));   // CV_32FC1
    INVARIANT(offsetY.type() == ((5) | ((1 - 1) << 3)));
    const cv::Matx33d h = homo.matrix();
    const OutF to_x = offsetX, to_y = offsetY;
    parallel_rows(to_x.rows, [&](int y) {
        for (int x = 0; x < to_x.cols; ++x) {
            const float w = float(1 / (h(2, 2) + (h(2, 0) * x + h(2, 1) * y)));
            if (!(w > 0)) continue;
            to_x(y, x) = w * float(h(0, 2) + (h(0, 0) * x + h(0, 1) * y)) - float(x);
            to_y(y, x) = w * float(h(1, 2) + (h(1, 0) * x + h(1, 1) * y)) - float(y);
        }
    });
}

void convert2Maps(const cv::Mat& offsetX, const cv::Mat& offsetY, cv::Mat& mapX, cv::Mat& mapY) {
    INVARIANT(offsetX.type() == ((5) | ((1 - 1) << 3)));   // CV_32FC1
    mapX.create(offsetX.size(), CV_32FC1);
    mapY.create(offsetX.size(), CV_32FC1);
    const InF from_x = offsetX, from_y = offsetY;
    const OutF to_x = mapX, to_y = mapY;
    parallel_rows(to_x.rows, [&](int y) {
        for (int x = 0; x < to_x.cols; ++x) {
            // In this order, what isn't a number becomes 0.
            to_x(y, x) = std::min(std::max(0.0f, from_x(y, x) + float(x)), float(to_x.cols - 1));
            to_y(y, x) = std::min(std::max(0.0f, from_y(y, x) + float(y)), float(to_x.rows - 1));
        }
    });
}

void warp_rawimage_by_maps(const cv::Mat& src, cv::Mat& dst, const cv::Mat& offsetX, const cv::Mat& offsetY) {
    const cv::Size blocks(src.cols / block, src.rows / block);
    if (blocks.empty()) return src.copyTo(dst);
    // The offsets count in px of a quarter: twice the nearest half of four times as many is even.
    const auto grid = [&](const cv::Mat& offset, int most) {
        cv::Mat1f coarse;
        cv::resize(offset, coarse, blocks, 0, 0, cv::INTER_LINEAR);
        cv::Mat1i even(blocks);
        std::transform(coarse.begin(), coarse.end(), even.begin(), [&](float v) {
            return 2 * std::clamp(to_int(std::round(2 * v)), -most / 2, most / 2);
        });
        return even;
    };
    warp_rawimage(src, dst, grid(offsetX, src.cols), grid(offsetY, src.rows));
}

void warp_rawimage(In16 src, Out16 dst, const cv::Mat& gridX, const cv::Mat& gridY) {
    const cv::Size blocks(src.cols / block, src.rows / block);
    INVARIANT(gridX.size() == blocks && gridY.size() == blocks);
    const Warp warp = {src, dst, gridX, gridY};
    parallel_rows(src.rows / block + 2, [&](int band) { warp.band(band); });
}
