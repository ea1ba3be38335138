/*
 * Resizes 8-bit images with interleaved channels, whose columns are counted in samples, not
 * pixels. QSEG_AreaResize compares the sizes along both axes and takes one of three ways: a blend
 * of two neighbours if either axis grows, plain means of blocks if both shrink by whole factors,
 * and otherwise sums by tables of weights. The Bgr functions wrap packed memory and crop before
 * they call it. The Gray functions don't average areas: they hand over to the bilinear resize.
 */
#include "ai/portrait/area_resize.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "ai/image/resize_bilinear.h"
#include "common/buffer.h"
#include "common/fixed_point.h"

namespace {
struct Axis {
    Axis(int source_size, int size)
        : source_size(source_size), size(size), inverse(double(size) / source_size), scale(1 / inverse) {}
    int whole_scale() const { return to_int(std::round(scale)); }
    // From 1 up, doubles lie at least this tolerance apart, so the scale has to come out exactly
    // whole. One that misses by rounding goes the weighted way.
    bool is_whole() const { return std::abs(scale - whole_scale()) < std::numeric_limits<double>::epsilon(); }

    int source_size, size;
    // The constructor computes scale from inverse, and members are initialised in the order of
    // their declaration: inverse must stay first.
    double inverse, scale;     // scale: pixels of the source for one of the destination
};

template <int channels> void QSEG_AreaResizeHalfRows(In8 source, Out8 destination) {
    const int width = destination.cols / channels;
    for (int y = 0; y < destination.rows; ++y) {
        const uint8_t *const upper = &source(2 * y, 0), *const lower = &source(2 * y + 1, 0);
        uint8_t* const out = &destination(y, 0);
        for (int x = 0; x < width; ++x)
            for (int c = 0; c < channels; ++c) {
                const int left = 2 * x * channels + c, right = left + channels;
                // The 2 rounds to the nearest: samples 1, 2, 2 and 1 add up to 6, and (6 + 2) >> 2
                // gives 2 for a mean of 1.5.
                out[x * channels + c] = uint8_t((upper[left] + upper[right] + lower[left] + lower[right] + 2) >> 2);
            }
    }
}

// Whole blocks, which fill the source. Only the halving of 1, 3 or 4 channels rounds.
void QSEG_AreaResizeFast(In8 source, Out8 destination, int channels, cv::Size block) {
    if (block == cv::Size(2, 2)) {
        if (channels == 1) return QSEG_AreaResizeHalfRows<1>(source, destination);
        if (channels == 3) return QSEG_AreaResizeHalfRows<3>(source, destination);
        if (channels == 4) return QSEG_AreaResizeHalfRows<4>(source, destination);
    }
    // Here the fraction is cut: a block of 3 × 3 with the sum 17 has a mean of 1.89, and gives 1.
    const float share = 1.0f / float(block.area());
    for (int y = 0; y < destination.rows; ++y)
        for (int x = 0; x < destination.cols / channels; ++x)
            for (int c = 0; c < channels; ++c) {
                int64_t sum = 0;
                for (int row = y * block.height; row < (y + 1) * block.height; ++row)
                    for (int column = x * block.width; column < (x + 1) * block.width; ++column)
                        sum += source(row, column * channels + c);
                destination(y, x * channels + c) = to_int<uint8_t>(float(sum) * share);
            }
}

// What a pixel of the source gives to one of the destination.
struct Share {
    int from, to;
    float weight;
};

// In the order of the destination; places count samples.
std::vector<Share> QSEG_AreaResizeTable(const Axis& axis, int channels) {
    // From 5 pixels to 2 the scale is 2.5. Destination 0 covers 0 to 2.5: pixels 0 and 1 weigh 1 /
    // 2.5 = 0.4, pixel 2 weighs 0.5 / 2.5 = 0.2. Destination 1 takes the other half of pixel 2
    // with 0.2, then 3 and 4 with 0.4.
    constexpr double sliver = 0.001;   // px: less is left out
    std::vector<Share> shares;
    for (int to = 0; to < axis.size; ++to) {
        const double begin = to * axis.scale, end = begin + axis.scale;
        const double cell = std::min(axis.scale, axis.source_size - begin);
        // At the far edge floor(end) is one place beyond the source. The clamp keeps the last
        // pixel, which then counts in full, as end − last is 1.
        const int last = std::min(to_int(std::floor(end)), axis.source_size - 1);
        const int first = std::min(to_int(std::ceil(begin)), last);
        const auto add = [&](int from, double covered) {
            shares.push_back({from * channels, to * channels, float(covered / cell)});
        };
        if (first - begin > sliver) add(first - 1, first - begin);
        for (int from = first; from < last; ++from) add(from, 1);
        if (end - last > sliver) add(last, std::min({end - last, 1.0, cell}));
    }
    return shares;
}

void QSEG_AreaResizeWeighted(In8 source, Out8 destination, int channels, const std::vector<Share>& across,
                             const std::vector<Share>& down) {
    std::vector<float> row(size_t(destination.cols)), sums(row.size());
    // Needs the table's order: the shares of one destination row stand together, and the inner
    // loop uses them up. A source row that reaches into two destination rows is resized for both.
    for (auto share = down.begin(); share != down.end();) {
        const int y = share->to;
        std::ranges::fill(sums, 0.0f);
        for (; share != down.end() && share->to == y; ++share) {
            std::ranges::fill(row, 0.0f);
            for (const Share& column : across)
                for (int c = 0; c < channels; ++c)
                    row[size_t(column.to + c)] += float(source(share->from, column.from + c)) * column.weight;
            for (size_t i = 0; i < row.size(); ++i) sums[i] += row[i] * share->weight;
        }
        std::ranges::transform(sums, destination.row(y).begin(), to_int<uint8_t, float>);
    }
}

// Two neighbours in the source, and their weights in Q11, which may add up to one less.
struct Neighbours {
    int first, second;
    uint32_t first_weight, second_weight;
};
constexpr uint32_t one_q11 = 2048;

// The second counts as far as the pixel of the destination reaches into it.
Neighbours neighbours(const Axis& axis, int i) {
    // From 2 pixels to 3, inverse is 1.5. Destination 1 starts in pixel 0 and reaches 2 − 1.5 =
    // 0.5 into pixel 1, so both weigh 1024; destinations 0 and 2 are plain copies. An axis that
    // shrinks while the other grows comes here too, and still reads just two neighbours.
    const int first = to_int(std::floor(i * axis.scale)), last = axis.source_size - 1;
    const auto reach = float((i + 1) - (first + 1) * axis.inverse);
    const float part = reach <= 0 ? 0 : reach - std::floor(reach);
    // Both weights are cut: a part of 0.3 gives 1433 and 614, together 2047.
    return {std::min(first, last), std::min(first + 1, last), to_int<uint32_t>((1 - part) * one_q11),
            to_int<uint32_t>(part * one_q11)};
}

void QSEG_AreaResizeHLine(const uint8_t* source, const std::vector<Neighbours>& columns, int channels, uint32_t* out) {
    for (const Neighbours& column : columns)
        for (int c = 0; c < channels; ++c)
            *out++ = source[column.first * channels + c] * column.first_weight +
                     source[column.second * channels + c] * column.second_weight;
}

void QSEG_AreaResizeVLine(const uint32_t* upper, const uint32_t* lower, Neighbours rows, std::span<uint8_t> out) {
    // Q11 loses 4 bits, takes a Q11 weight and loses 16 more, which leaves Q2; the sum of both
    // parts is then rounded. A 200 with the full weight: 409600 >> 4 is 25600, times 2048 >> 16 is
    // 800, and (800 + 2) >> 2 is 200. The first shift keeps the product within 32 bits.
    const auto part_q2 = [](uint32_t sum_q11, uint32_t weight_q11) { return (weight_q11 * (sum_q11 >> 4)) >> 16; };
    for (size_t i = 0; i < out.size(); ++i)
        out[i] = uint8_t((part_q2(upper[i], rows.first_weight) + part_q2(lower[i], rows.second_weight) + 2) >> 2);
}

void QSEG_AreaResizeLinear(In8 source, Out8 destination, int channels, const Axis& across, const Axis& down) {
    std::vector<Neighbours> columns;
    for (int x = 0; x < across.size; ++x) {
        const Neighbours column = neighbours(across, x);
        // At the right edge both neighbours are the same pixel. It gets the whole 2048, since the
        // two cut weights could fall one short.
        columns.push_back(column.first < column.second ? column : Neighbours{column.first, column.first, one_q11, 0});
    }
    // Even rows of the source are kept in one place, odd ones in the other.
    std::vector<uint32_t> ring(2 * size_t(destination.cols));
    // The source row that each half holds, −1 for none. Two neighbouring rows differ in parity, so
    // neither overwrites the other, whichever is resized first. As the rows wanted never go back,
    // a row is resized once at most.
    int held[2] = {-1, -1};
    const auto resized = [&](int row) {
        uint32_t* const sums = ring.data() + row % 2 * destination.cols;
        if (std::exchange(held[row % 2], row) != row) QSEG_AreaResizeHLine(&source(row, 0), columns, channels, sums);
        return sums;
    };
    for (int y = 0; y < down.size; ++y) {
        const Neighbours rows = neighbours(down, y);
        QSEG_AreaResizeVLine(resized(rows.first), resized(rows.second), rows, destination.row(y));
    }
}
}

void QSEG_AreaResize(In8 source, Out8 destination, int channels) {
    // Empty images must stop here: Axis divides by these sizes.
    require(!size_in_pixels(source, channels).empty() && !size_in_pixels(destination, channels).empty(), bad_argument);
    const Axis across(source.cols / channels, destination.cols / channels), down(source.rows, destination.rows);
    // One growing axis is enough for the linear way. Equal sizes have the scale 1 and go to the
    // blocks, which at 1 × 1 copy the samples.
    if (across.scale < 1 || down.scale < 1)
        QSEG_AreaResizeLinear(source, destination, channels, across, down);
    else if (across.is_whole() && down.is_whole())
        QSEG_AreaResizeFast(source, destination, channels, {across.whole_scale(), down.whole_scale()});
    else
        QSEG_AreaResizeWeighted(source, destination, channels, QSEG_AreaResizeTable(across, channels),
                                QSEG_AreaResizeTable(down, 1));
}

// The rectangle includes its last column and row, hence the −1.
void QSEG_AreaResizeBgr(const uint8_t* source, cv::Size source_size, uint8_t* destination, cv::Size size) {
    QSEG_CropAreaResizeBgr(source, source_size, destination, size,
                           {0, 0, source_size.width - 1, source_size.height - 1});
}

void QSEG_CropAreaResizeBgr(const uint8_t* source, cv::Size source_size, uint8_t* destination, cv::Size size,
                            const QSegRect& crop) {
    QSEG_AreaResize(cropped(packed_rows(source, source_size, bgr_bytes), crop, bgr_bytes),
                    packed_rows(destination, size, bgr_bytes), bgr_bytes);
}

void QSEG_ResizeGray(MemMgrHandle mem, In8 source, Out8 destination) {
    const Buffer<uint8_t> work(mem, plane_work_bytes * size_t(destination.cols));
    require_ok(resize_bilinear_u8(work, source, destination));
}

// A null crop means the whole source.
void QSEG_CropResizeGray(MemMgrHandle mem, In8 source, Out8 destination, const QSegRect* crop) {
    QSEG_ResizeGray(mem, crop ? cropped(source, *crop) : source, destination);
}
