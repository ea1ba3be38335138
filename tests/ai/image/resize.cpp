/*
 * Checks bilinear and box-mean resizing of planes, BGR and two-plane YUV images against slow
 * models that work out one output byte at a time. A model maps the output position to source
 * samples, by a pair of neighbours with a weight or by the corners of a box, and drawn collects
 * the results into a buffer with the same gap. Buffers are compared whole and exactly, so the
 * models must truncate where the kernels do, and a write into a gap fails as well.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "ai/image/bytes.h"
#include "ai/image/resize_bilinear.h"
#include "ai/image/shrink.h"
#include "platform/memory.h"

namespace {
struct Sizes { cv::Size from, to; };

// Between them they take every row kernel, with whole blocks and with a rest.
const Sizes even_sizes[] = {{{2, 2}, {6, 4}},   {{40, 6}, {90, 14}}, {{64, 8}, {64, 8}},  {{132, 10}, {66, 4}},
                            {{198, 6}, {66, 8}}, {{268, 4}, {66, 2}}, {{825, 20}, {66, 2}}, {{7, 4}, {2, 2}}};
// Kept apart because the chroma test needs even heights and even output widths; these also reach
// planes of a single row or column.
const Sizes odd_sizes[] = {{{1, 1}, {19, 3}}, {{1, 7}, {1, 3}}, {{9, 1}, {1, 1}}, {{101, 7}, {37, 11}}};

// The weight is that of second, out of 256; first gets the rest.
struct Place { int first, second, weight; };

// Maps pixel centres. From 2 to 4, i = 1 lies at 0.75, so it mixes samples 0 and 1 with weight 64,
// and {0, 200} gives 50. Before the first centre the weight is clamped to 0; past the last one
// both indices meet.
Place by_centres(int i, int from, int to) {
    const float place = float(from) / float(to) * (float(i) + 0.5f);
    const int first = int(std::max(place - 0.5f, 0.0f));
    return {first, int(std::min(place + 0.5f, float(from - 1))), std::max(int(256 * (place - 0.5f - float(first))), 0)};
}

// Maps the first sample to the first and the last almost to the last: the 0.01 keeps place below
// from - 1, so that first + 1 stays inside. A single sample on either side is answered early,
// since it has no neighbour or would divide by zero.
Place by_corners(int i, int from, int to) {
    if (from == 1 || to == 1) return {0, 0, 0};
    const float place = (float(from - 1) - 0.01f) / float(to - 1) * float(i);
    return {int(place), int(place) + 1, int(256 * (place - float(int(place))))};
}

Bytes plain_bilinear(const Bytes& source, cv::Size size, int channels, int gap, Place (*place)(int, int, int)) {
    return drawn(size, channels, gap, [&](int y, int byte) {
        const Place down = place(y, source.rows, size.height);
        const Place across = place(byte / channels, source.cols / channels, size.width);
        const auto mixed = [&](int row) {
            return source(row, across.first * channels + byte % channels) * (256 - across.weight) +
                   source(row, across.second * channels + byte % channels) * across.weight;
        };
        // Both weights are still in the product, 256 * 256 in all, so it is truncated once, not
        // after each direction.
        return (mixed(down.first) * (256 - down.weight) + mixed(down.second) * down.weight) >> 16;
    });
}

// The 1 shifts each box: from 6 to 3 the edges are 1, 3, 5 and 7, so column 0 is never read and
// the last box is cut at 6.
int edge(int i, int from, int to) { return int(i * (double(from) / to)) + 1; }

// Of a box that is cut to the plane, and keeps a sample.
int mean(const Bytes& plane, int channels, int c, cv::Point from, cv::Point to, bool by_reciprocal) {
    const cv::Size size = size_in_pixels(plane, channels);
    // The start may lie just past the end because of that shift; it is pulled back to the last
    // sample.
    from = {std::min(from.x, size.width - 1), std::min(from.y, size.height - 1)};
    int sum = 0, count = 0;
    // The first row and column are taken even if the box is empty, so count is at least 1.
    for (int y = from.y; y == from.y || y < std::min(to.y, size.height); ++y)
        for (int x = from.x; x == from.x || x < std::min(to.x, size.width); ++x, ++count)
            sum += plane(y, x * channels + c);
    // The two ways can differ: 41 samples that add up to 41 give 1 by division but 0 by the float
    // reciprocal, which is slightly too small.
    return by_reciprocal ? int(float(sum) * float(1.0 / count)) : sum / count;
}

// The first by_reciprocal columns use the reciprocal and the rest divide; 0 means division
// throughout.
Bytes plain_shrink(const Bytes& source, cv::Size size, int channels, int gap, int by_reciprocal) {
    const cv::Size from = size_in_pixels(source, channels);
    const auto corner = [&](int y, int x) {
        return cv::Point(edge(x, from.width, size.width), edge(y, from.height, size.height));
    };
    return drawn(size, channels, gap, [&](int y, int byte) {
        const int x = byte / channels;
        return mean(source, channels, byte % channels, corner(y, x), corner(y + 1, x + 1), x < by_reciprocal);
    });
}

// Two equal rows and equal channels, so only the mapping along x shows in the result.
Bytes of_columns(const Levels& columns, int channels) {
    return drawn({int(columns.size()), 2}, channels, 0, [&](int, int x) { return columns[size_t(x / channels)]; });
}

int shrink_bgr(const Bytes& source, const Bytes& destination) {
    const KVIMOFFSCREEN from = bgr_image(source), to = bgr_image(destination);
    return resize_area_bgr(&from, &to);
}
}

// At an unchanged size a plane comes back as it was, but BGR does not: its last place is 1.99, so
// 255 is mixed with 0 at weight 253 and gives 252.
TEST(ResizeBilinear, GivesTheKnownLevels) {
    const struct { int channels; Levels from, to; } rows[] = {
        {1, {0, 200}, {0, 50, 150, 200}},
        {1, {7, 0, 255}, {7, 0, 255}},
        {3, {0, 255}, {0, 125, 252}},              // weights of 126 and 253
        {3, {0, 0, 255}, {0, 0, 252}},
        {3, {99, 99}, {99, 99, 99, 99, 99}},
    };
    for (const auto& [channels, from, to] : rows) {
        const Bytes source = of_columns(from, channels), out({int(to.size()), 2}, channels);
        Levels work(bgr_work_bytes * to.size());
        EXPECT_EQ((channels == 1 ? resize_bilinear_u8 : resize_bilinear_bgr)(work, source, out), ok);
        EXPECT_EQ(out.memory, of_columns(to, channels).memory);
    }
}

TEST(ResizeBilinear, PlanesAndColoursAgreeWithPlainLoops) {
    const struct {
        decltype(&resize_bilinear_u8) resize;
        int channels;
        size_t work_bytes;
        decltype(&by_centres) place;
    } kernels[] = {
        {resize_bilinear_u8, 1, plane_work_bytes, by_centres}, {resize_bilinear_bgr, 3, bgr_work_bytes, by_corners}};
    for (const auto& [resize, channels, work_bytes, place] : kernels)
        for (const std::span<const Sizes> sizes : {std::span<const Sizes>(even_sizes), {odd_sizes}})
            for (const auto& [from, to] : sizes) {
                const Bytes source = speckled(from, channels, 5), out(to, channels, 3);
                Levels work(work_bytes * size_t(to.width));
                // One byte less than the stated work size must be refused, which pins the constant
                // as the exact minimum.
                EXPECT_EQ(resize(std::span(work).first(work.size() - 1), source, out), out_of_range);
                EXPECT_EQ(resize(work, source, {}), null_pointer);
                ASSERT_EQ(resize(work, source, out), ok);
                EXPECT_EQ(out.memory, plain_bilinear(source, to, channels, 3, place).memory) << from << to << channels;
            }
}

TEST(ResizeBilinear, ChromaIsPickedAlongItsOwnPitch) {
    for (const Sizes& sizes : even_sizes) {
        const cv::Size from = sizes.from, to = sizes.to;
        const Bytes luma = speckled(from, 1, 3), chroma = speckled(from / 2, 2, 10);
        const Bytes luma_out(to, 1, 4), chroma_out(to / 2, 2, 4);
        KVIMOFFSCREEN source = yuv_image(format_nv12, luma, chroma), out = yuv_image(format_nv12, luma_out, chroma_out);
        Levels work(yuv_work_bytes * size_t(to.width));
        ASSERT_EQ(resize_bilinear_yuv420sp(work, &source, &out), ok);
        EXPECT_EQ(luma_out.memory, plain_bilinear(luma, to, 1, 4, by_centres).memory) << from;
        // Chroma is not mixed: the pair nearest to the first luma neighbour is copied. From width
        // 132 to 66, byte 2 lies at luma column 4, so bytes 4 and 5 are taken.
        EXPECT_EQ(chroma_out.memory, drawn(to / 2, 2, 4, [&](int y, int byte) {
            return chroma(by_centres(2 * y, from.height, to.height).first / 2,
                          (by_centres(byte & ~1, from.width, to.width).first & ~1) + byte % 2);
        }).memory) << from;

        EXPECT_EQ(resize_bilinear_yuv420sp(std::span(work).first(work.size() - 1), &source, &out), out_of_range);
        // Each side is made odd in turn and then restored. The source width is left out because
        // 825 and 7 are accepted above.
        for (int32_t* side : {&source.i32Height, &out.i32Height, &out.i32Width}) {
            --*side;
            EXPECT_EQ(resize_bilinear_yuv420sp(work, &source, &out), out_of_range);
            ++*side;
        }
    }
}

TEST(Shrink, BoxesBeginAtTheSecondColumnAndNoneIsBlack) {
    const std::pair<Levels, Levels> rows[] = {
        {{255, 10, 21, 30, 40, 50}, {15, 35, 50}},
        {{255, 10, 20, 30}, {10, 20, 30, 30}},
    };
    for (const auto& [from, to] : rows) {
        const Bytes out({int(to.size()), 2}, 3);
        EXPECT_EQ(shrink_bgr(of_columns(from, 3), out), ok);
        EXPECT_EQ(out.memory, of_columns(to, 3).memory);
    }
    // A wider result is refused, though the next test accepts a taller one.
    EXPECT_EQ(shrink_bgr(speckled({4, 4}, 3), Bytes({5, 2}, 3)), out_of_range);
    host::fail_allocation(1);
    EXPECT_EQ(shrink_bgr(speckled({4, 4}, 3), Bytes({2, 2}, 3)), no_memory);
    // Set back so that later tests can allocate.
    host::fail_allocation(0);
}

// From one row to three, all boxes fall back on that row; at {9, 9} the shift still applies, so
// the result is not a plain copy.
TEST(Shrink, ColoursAgreeWithPlainLoops) {
    for (const auto& [from, to] : {Sizes{{1, 1}, {1, 3}}, {{101, 7}, {37, 11}}, {{67, 33}, {2, 5}}, {{9, 9}, {9, 9}}}) {
        const Bytes source = speckled(from, 3, 5), out(to, 3, 3);
        ASSERT_EQ(shrink_bgr(source, out), ok);
        EXPECT_EQ(out.memory, plain_shrink(source, to, 3, 3, 0).memory) << from;
    }
}

TEST(Shrink, LumaAndChromaAgreeWithPlainLoops) {
    // Halved; chroma boxes without a row; boxes of 41 samples, whose reciprocal falls short; too wide for a reciprocal.
    const Sizes rows[] = {{{40, 12}, {20, 6}}, {{27, 15}, {22, 12}}, {{13, 82}, {12, 2}}, {{170, 4}, {10, 2}}};
    for (const Sizes& sizes : rows) {
        const cv::Size from = sizes.from, to = sizes.to;
        const Bytes luma = speckled(from, 1, 3), chroma = speckled({from.width / 2, from.height / 2}, 2, 10);
        const Bytes luma_out(to, 1, 4), chroma_out(to / 2, 2, 4);
        const KVIMOFFSCREEN source = yuv_image(format_nv21, luma, chroma), other = yuv_image(format_nv12, luma, chroma);
        const KVIMOFFSCREEN out = yuv_image(format_nv21, luma_out, chroma_out);
        EXPECT_EQ(resize_area_yuv420sp(&other, &out), out_of_range);
        EXPECT_EQ(resize_area_yuv420sp(&out, &out), out_of_range);
        ASSERT_EQ(resize_area_yuv420sp(&source, &out), ok);
        // Whole blocks of 8 columns use the reciprocal up to a ratio of 16: 16 of 20 columns in
        // the first row, none in the last, where 170 / 10 is 17.
        const int in_blocks = from.width <= 16 * to.width ? to.width / 8 * 8 : 0;
        EXPECT_EQ(luma_out.memory, plain_shrink(luma, to, 1, 4, in_blocks).memory) << from;
        const auto corner = [&](int y, int x) {
            return cv::Point(edge(x, from.width, to.width) / 2, edge(y, from.height, to.height) / 2);
        };
        // Corners are luma edges halved. A box spans two luma columns but ends at the edge of row
        // 2y + 1, so it can be empty: from 15 to 12 rows, y = 2 begins and ends at chroma row 3,
        // and mean keeps that row.
        EXPECT_EQ(chroma_out.memory, drawn(to / 2, 2, 4, [&](int y, int byte) {
            const int x = byte & ~1;
            return mean(chroma, 2, byte % 2, corner(2 * y, x), corner(2 * y + 1, x + 2), x < in_blocks);
        }).memory) << from;
    }
}
