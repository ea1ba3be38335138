/*
 * Averages boxes of source pixels in two stages: the source rows of a box are added up column by
 * column, then each pixel sums its stretch of those columns and divides by the area. Edges turns
 * the ratio of the sizes into the borders of the boxes. The entry points check the descriptors
 * before they allocate Sums, and for YUV the chroma pass uses the buffers of the luma pass again.
 */
#include "ai/image/shrink.h"

#include <algorithm>

#include "common/buffer.h"
#include "common/fixed_point.h"

namespace {
struct Span {
    int from, to;              // `to` lies just outside
};

// Keeps the area of a box above 0. Of 8 samples, {7, 9} is cut to {7, 8}, an empty {3, 3} becomes
// {3, 4}, and {9, 11} becomes {7, 8}. There has to be at least one sample.
Span with_a_sample(Span span, int samples) {
    const int from = std::min(span.from, samples - 1);
    return {from, std::clamp(span.to, from + 1, samples)};
}

// The edges of the boxes along one axis.
struct Edges {
    Edges(int source_size, int size) : ratio(double(source_size) / size) {}
    // From 8 to 4 the edges are 1, 3, 5, 7, 9: the last box runs one past the source, and
    // with_a_sample cuts it.
    int operator[](int i) const { return to_int(i * ratio) + 1; }
    double ratio;
};

struct Sums {
    Sums(In8 source, int width) : columns(nullptr, size_t(source.cols)), spans(nullptr, size_t(width)) {}
    Buffer<uint32_t> columns;  // down the rows of a box
    Buffer<Span> spans;
};

// `across` and `down` give the box of a column and a row. The first columns multiply by the reciprocal of their area,
// which now and then gives one less than the division does.
template <int channels, class Across, class Down>
void mean_of_boxes(In8 source, Out8 destination, const Sums& sums, Across across, Down down, int by_reciprocal) {
    const int width = destination.cols / channels;
    for (int x = 0; x < width; ++x) sums.spans[size_t(x)] = with_a_sample(across(x), source.cols / channels);
    uint32_t* const columns = sums.columns.data();
    for (int y = 0; y < destination.rows; ++y) {
        const Span rows = with_a_sample(down(y), source.rows);
        // Clears only the columns of this plane. In the chroma pass the buffer may be longer than
        // a row, and the transform stops at the shorter of the two.
        std::fill_n(columns, source.cols, 0);
        for (int row = rows.from; row < rows.to; ++row)
            std::ranges::transform(source.row(row), sums.columns, columns, std::plus<uint32_t>());
        for (int x = 0; x < width; ++x) {
            const Span span = sums.spans[size_t(x)];
            const int64_t area = int64_t{span.to - span.from} * (rows.to - rows.from);
            for (int c = 0; c < channels; ++c) {
                int64_t sum = 0;
                for (int column = span.from; column < span.to; ++column) sum += columns[column * channels + c];
                destination(y, x * channels + c) =
                    x < by_reciprocal ? to_int<uint8_t>(float(sum) * float(1.0 / double(area))) : uint8_t(sum / area);
            }
        }
    }
}

// Neighbouring boxes share an edge, so they neither overlap nor leave a gap. The edges are
// captured by value, since the parameter is gone when the lambda runs.
auto between(Edges edges) {
    return [=](int i) { return Span{edges[i], edges[i + 1]}; };
}
}

int resize_area_bgr(const KVIMOFFSCREEN* source, const KVIMOFFSCREEN* destination) {
    if (!source || !destination || !source->pu8Plane[0] || !destination->pu8Plane[0]) return null_pointer;
    const cv::Size from = size_in_pixels(*source), to = size_in_pixels(*destination);
    if (from.empty() || to.empty() || to.width > from.width) return out_of_range;
    return guarded([&] {
        const In8 pixels = first_plane(*source);
        mean_of_boxes<bgr_bytes>(pixels, first_plane(*destination), Sums(pixels, to.width),
                                 between({from.width, to.width}), between({from.height, to.height}), 0);
        return ok;
    });
}

int resize_area_yuv420sp(const KVIMOFFSCREEN* source, const KVIMOFFSCREEN* destination) {
    if (!has_both_planes(source) || !has_both_planes(destination)) return null_pointer;
    const cv::Size from = size_in_pixels(*source), to = size_in_pixels(*destination);
    if (source->u32PixelArrayFormat != format_nv21 || destination->u32PixelArrayFormat != format_nv21 || to.empty() ||
        to.height >= from.height || to.width >= from.width || to.width % 2 || to.height % 2)
        return out_of_range;
    return guarded([&] {
        constexpr int block = 8, widest_by_reciprocal = 16;      // px
        const Edges across(from.width, to.width), down(from.height, to.height);
        // Of 20 columns, 16 lie in whole blocks and the last 4 divide; with a ratio above 16
        // across, all of them divide.
        const int in_blocks = across.ratio <= widest_by_reciprocal ? to.width / block * block : 0;
        const In8 luma = first_plane(*source);
        const Sums sums(luma, to.width);
        mean_of_boxes<1>(luma, first_plane(*destination), sums, between(across), between(down), in_blocks);
        // A pair covers the boxes of both its columns, but only those of its upper row.
        const auto pairs_across = [&](int i) { return Span{across[2 * i] / 2, across[2 * i + 2] / 2}; };
        // With a ratio of 2, pair row 1 goes from down[2] / 2 = 2 to down[3] / 2 = 3, a single
        // chroma row, whereas pair column 1 goes from 2 to 4.
        const auto pairs_down = [&](int i) { return Span{down[2 * i] / 2, down[2 * i + 1] / 2}; };
        mean_of_boxes<pair_bytes>(chroma_plane(*source), written_chroma_plane(*destination), sums, pairs_across,
                                  pairs_down, in_blocks / 2);
        return ok;
    });
}
