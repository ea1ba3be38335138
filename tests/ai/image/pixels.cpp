// The kernels that keep a picture's size.
#include <gtest/gtest.h>

#include <algorithm>

#include "ai/image/bytes.h"
#include "ai/image/filters.h"
#include "ai/image/rotate.h"
#include "ai/image/yuv_to_bgr.h"

namespace {
// {5, 5} just holds the five taps of the binomial both ways, {2, 9} only down its columns, and the
// first three in neither direction, so there that filter has to copy.
const cv::Size sizes[] = {{2, 2}, {3, 2}, {4, 4}, {5, 5}, {2, 9}, {67, 7}};

// The 3x3 neighbourhood, cut at the borders and sorted: 4 levels in a corner, 6 along a side, 9
// inside. The front is then the minimum, the back the maximum and [4] of nine the median.
Levels window(const Bytes& plane, int y, int x) {
    Levels levels;
    for (int row = std::max(y - 1, 0); row <= std::min(y + 1, plane.rows - 1); ++row)
        for (int column = std::max(x - 1, 0); column <= std::min(x + 1, plane.cols - 1); ++column)
            levels.push_back(plane(row, column));
    std::ranges::sort(levels);
    return levels;
}

// One pass of 1 4 6 4 1 along the direction given by dy and dx. Samples nearer than two steps to
// an end in that direction are copied; across it there is no limit, as the step there is 0. The
// weights add up to 16, and the division truncates.
Bytes plain_binomial(const Bytes& plane, int dy, int dx) {
    return drawn(plane.size(), 1, 0, [&](int y, int x) {
        if (y < 2 * dy || y + 2 * dy >= plane.rows || x < 2 * dx || x + 2 * dx >= plane.cols) return int(plane(y, x));
        int sum = 0, i = -2;
        for (const int weight : {1, 4, 6, 4, 1}) sum += weight * plane(y + i * dy, x + i * dx), ++i;
        return sum / 16;
    });
}
}

TEST(Rotate, AgreesWithOpenCvAndLeavesTheGapsAlone) {
    const std::pair<int, int> turns[] = {
        {90, cv::ROTATE_90_CLOCKWISE}, {180, cv::ROTATE_180}, {270, cv::ROTATE_90_COUNTERCLOCKWISE}};
    const auto as_mat = [](const Bytes& bytes, int channels) {
        return cv::Mat(size_in_pixels(bytes, channels), CV_8UC(channels), bytes.data, size_t(bytes.pitch));
    };
    for (const cv::Size size : {cv::Size(1, 1), {4, 2}, {1, 5}, {35, 3}})
        for (int channels = 1; channels <= 4; ++channels)
            for (const auto& [angle, code] : turns) {
                const Bytes source = speckled(size, channels, 3);
                const cv::Size to = turned_size(size, angle);
                const Bytes turned(to, channels, 5), expected(to, channels, 5);
                // No turn is made for 45 degrees, so the whole destination, pixels included, must
                // still hold its fill.
                rotate_pixels(45, source, turned, channels);
                EXPECT_EQ(turned.memory, expected.memory);
                rotate_pixels(angle, source, turned, channels);
                // The header has the size and type that OpenCV needs, so it writes into expected's
                // own buffer instead of allocating another.
                cv::rotate(as_mat(source, channels), as_mat(expected, channels), code);
                EXPECT_EQ(turned.memory, expected.memory) << size << channels << ' ' << angle;
            }
}

// For 100, 200, 50 the chroma offsets are 72 and -78: blue gains 57 * 72 / 32 = 128, green (-11 *
// 72 + 23 * 78) / 32 = 31, and red loses 110 and is clamped to 0.
TEST(YuvToBgr, GivesTheKnownColoursInEitherOrder) {
    const struct { uint8_t y, u, v; Levels bgr; } colours[] = {
        {128, 128, 128, {128, 128, 128}}, {100, 200, 50, {228, 131, 0}}, {255, 255, 255, {255, 120, 255}},
        {0, 0, 0, {0, 136, 0}}};
    for (const auto& [y, u, v, bgr] : colours) {
        const Bytes luma = with_levels({2, 2}, 1, {y, y, y, y});
        const Bytes uv = with_levels({1, 1}, 2, {u, v}), vu = with_levels({1, 1}, 2, {v, u});
        const Bytes first({2, 2}, 3), second({2, 2}, 3);
        const KVIMOFFSCREEN nv12 = yuv_image(format_nv12, luma, uv), nv21 = yuv_image(format_nv21, luma, vu);
        const KVIMOFFSCREEN to_first = bgr_image(first), to_second = bgr_image(second);
        EXPECT_EQ(nv12_to_bgr24(&nv21, &to_first), out_of_range);
        EXPECT_EQ(nv12_to_bgr24(&nv12, &nv12), out_of_range);
        EXPECT_EQ(nv21_to_bgr24(nullptr, &to_first), null_pointer);
        ASSERT_EQ(nv12_to_bgr24(&nv12, &to_first), ok);
        ASSERT_EQ(nv21_to_bgr24(&nv21, &to_second), ok);
        // Without a gap the last three bytes are the bottom right pixel, which shows that the one
        // chroma pair reaches the whole 2x2 block.
        EXPECT_EQ(Levels(first.memory.end() - 3, first.memory.end()), bgr);
        EXPECT_EQ(first.memory, second.memory);
    }
}

TEST(YuvToBgr, ConvertsWholeBlocksOfAnOddSize) {
    const Bytes luma = speckled({71, 5}, 1, 4), chroma = speckled({35, 2}, 2, 9), out({71, 5}, 3, 2);
    const KVIMOFFSCREEN from = yuv_image(format_nv12, luma, chroma), to = bgr_image(out);
    ASSERT_EQ(nv12_to_bgr24(&from, &to), ok);
    const Bytes expected = drawn({71, 5}, 3, 2, [&](int y, int byte) {
        const int x = byte / 3;
        // Column 70 and row 4 have no partner for a 2x2 block, so they keep the fill, as the gaps
        // do.
        if (x == 70 || y == 4) return int(Bytes::untouched);
        // Both columns of a block share a pair: for x = 4 and x = 5, u is byte 4 and v is byte 5.
        const int u = chroma(y / 2, x & ~1) - 128, v = chroma(y / 2, x | 1) - 128;
        const int colours[] = {57 * u, -11 * u - 23 * v, 45 * v};
        return std::clamp(luma(y, x) + int(std::floor(colours[byte % 3] / 32.0 + 0.5)), 0, 255);
    });
    EXPECT_EQ(out.memory, expected.memory);
}

TEST(MaskFilters, AgreeWithPlainLoopsAlsoInPlace) {
    for (const cv::Size size : sizes) {
        const Bytes source = speckled(size), scratch(size), median(size);
        const auto filtered = [&](auto filter) {
            // The same size gives the same speckles as source, so both runs start from equal input
            // and must end equal, even when the filter overwrites what it reads.
            const Bytes apart(size), in_place = speckled(size);
            EXPECT_EQ(filter(source, apart, scratch.data), ok);
            EXPECT_EQ(filter(in_place, in_place, scratch.data), ok);
            EXPECT_EQ(apart.memory, in_place.memory);
            return apart.memory;
        };
        const auto plain = [&](auto level) { return drawn(size, 1, 0, level).memory; };
        EXPECT_EQ(filtered(max3x3_u8), plain([&](int y, int x) { return window(source, y, x).back(); })) << size;
        EXPECT_EQ(filtered(min3x3_u8), plain([&](int y, int x) { return window(source, y, x).front(); })) << size;
        // Down the columns first, then along the rows. Each pass truncates, so the other order
        // could give other levels.
        EXPECT_EQ(filtered(gauss5x5_u8), plain_binomial(plain_binomial(source, 1, 0), 0, 1).memory) << size;
        ASSERT_EQ(median3x3_u8(source, median), ok);
        EXPECT_EQ(median.memory, plain([&](int y, int x) {
            const Levels levels = window(source, y, x);
            return levels.size() == 9 ? levels[4] : source(y, x);
        })) << size;
    }
}

// Each call breaks one rule: a width of 1 is too thin, while {2, 2} is accepted elsewhere and
// fails here only for its null scratch.
TEST(MaskFilters, RefuseThinPlanesAndMissingScratch) {
    const Bytes thin({1, 5}), square({2, 2});
    for (const auto filter : {gauss5x5_u8, max3x3_u8, min3x3_u8}) {
        EXPECT_EQ(filter(thin, thin, square.data), out_of_range);
        EXPECT_EQ(filter(square, square, nullptr), null_pointer);
    }
    EXPECT_EQ(median3x3_u8(thin, thin), out_of_range);
}
