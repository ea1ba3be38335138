/*
 * Scales pictures in two passes: a row kernel mixes neighbours along a source row into Q8 words,
 * then mix_rows blends two such rows into bytes. column_taps works out beforehand, for each column
 * written, which source pixel it starts from and the weight of the next one. The AxisMap handed in
 * decides how the two pictures lie over each other, for columns and rows alike. Tables and held
 * rows lie in the caller's work memory, so check has to pass before Work hands it out.
 */
#include "ai/image/resize_bilinear.h"

#include <utility>

#include "ai/image/resize_rows.h"
#include "common/fixed_point.h"

namespace {
struct Tap {
    int first;                 // pixel of the source
    uint8_t weight;            // of the next one, Q8
};

Tap tap_at(float place, int source_size) {
    const int first = std::clamp(to_int(place), 0, source_size - 1);
    return {first, to_int<uint8_t>(256 * (place - float(first)))};
}

// Where pixel i of the destination lies along an axis of the source.
using AxisMap = Tap (*)(int i, int source_size, int size);

Tap by_centres(int i, int source_size, int size) {
    return tap_at(float(source_size) / float(size) * (float(i) + 0.5f) - 0.5f, source_size);
}

Tap by_corners(int i, int source_size, int size) {
    constexpr float inset = 0.01f;     // px: the last pixel still has a next one
    // Testing for 0 first keeps a size of 1 away from the division by size - 1. From 5 pixels to
    // 3, the last one lands at 3.99: pixel 3, with a weight of 253.
    return tap_at(i == 0 ? 0 : (float(source_size - 1) - inset) / float(size - 1) * float(i), source_size);
}

// The pair under the first of two luma columns.
Tap by_pairs(int i, int source_width, int width) {
    // 5 luma columns have only 2 pairs, but column 4 would ask for pair 2; the bound holds it at
    // 1. The weight stays 0, as the chroma kernel copies pairs without mixing.
    return {std::min(by_centres(2 * i, source_width, width).first / 2, source_width / 2 - 1), 0};
}

// Hands out the work memory, piece by piece.
class Work {
public:
    explicit Work(std::span<uint8_t> memory) : next_(memory.data()) {}
    // Adds no padding, so wider types have to be taken before bytes. Two equal rows of words come
    // to a multiple of 4 bytes, which keeps the int32_t after them aligned.
    template <class T> T* take(int count) {
        return reinterpret_cast<T*>(std::exchange(next_, next_ + size_t(count) * sizeof(T)));
    }

private:
    uint8_t* next_;
};

ColumnTaps column_taps(Work& work, AxisMap map, int source_width, int width, int count, int channels) {
    ColumnTaps taps = {count, work.take<int32_t>(count), work.take<uint8_t>(count * channels),
                       work.take<uint8_t>(count * channels)};
    for (int x = 0; x < count; ++x) {
        const Tap tap = map(x, source_width, width);
        taps.first[x] = tap.first;
        // A window starts at the pixel of its block's first column, which is stored by now as x
        // goes upwards. Shrinking 3 to 1 by centres, columns 0 to 7 start at pixels 1 to 22: the
        // last is 21 into the window, reach becomes 22, and row_kernels takes a span of 24.
        const int in_window = tap.first - taps.first[x - x % block_columns];
        taps.reach = std::max(taps.reach, in_window + 1);
        for (int c = 0; c < channels; ++c) {
            taps.weights[x * channels + c] = tap.weight;
            taps.places[x * channels + c] = uint8_t(in_window * channels + c);
        }
    }
    return taps;
}

void resize_bilinear_row_u8(std::span<const uint8_t> source, uint16_t* out, const ColumnTaps& taps) {
    row_kernels(taps).luma(source, out, taps);
}

void resize_bilinear_row_bgr(std::span<const uint8_t> source, uint16_t* out, const ColumnTaps& taps) {
    row_kernels(taps).bgr(source, out, taps);
}

// Q8 samples times Q8 weights give Q16, at most 255 * 65536, which fits 32 bits. 100 and 200 with
// a weight of 64 become 125.
void mix_rows(const uint16_t* upper, const uint16_t* lower, uint32_t weight, std::span<uint8_t> out) {
    for (size_t i = 0; i < out.size(); ++i) out[i] = uint8_t((upper[i] * (256 - weight) + lower[i] * weight) >> 16);
}

// Rows of the source go through the row kernel once, and are kept while rows of the destination lie next to them.
void resize_two_taps(Work work, In8 source, Out8 destination, int channels, AxisMap map) {
    struct Resized { uint16_t* samples; int row; };
    Resized upper = {work.take<uint16_t>(destination.cols), -1}, lower = {work.take<uint16_t>(destination.cols), -1};
    const int width = destination.cols / channels;
    const ColumnTaps taps = column_taps(work, map, source.cols / channels, width, width, channels);
    const RowKernel<uint16_t> kernel = channels == 1 ? resize_bilinear_row_u8 : resize_bilinear_row_bgr;
    const auto hold = [&](Resized& resized, int row) {
        if (std::exchange(resized.row, row) != row) kernel(source.row(row), resized.samples, taps);
    };
    for (int y = 0; y < destination.rows; ++y) {
        const Tap tap = map(y, source.rows, destination.rows);
        // On the way from rows 2 and 3 to rows 3 and 4, the old lower row becomes the upper one,
        // and only row 4 is computed.
        if (tap.first != upper.row && tap.first == lower.row) std::swap(upper, lower);
        hold(upper, tap.first);
        hold(lower, std::min(tap.first + 1, source.rows - 1));
        mix_rows(upper.samples, lower.samples, tap.weight, destination.row(y));
    }
}

int check(std::span<uint8_t> work, size_t bytes_a_column, In8 source, Out8 destination, int channels) {
    if (!work.data() || !source.data || !destination.data) return null_pointer;
    const cv::Size size = size_in_pixels(destination, channels);
    if (size.empty() || size_in_pixels(source, channels).empty()) return out_of_range;
    // A pixel across takes two words a channel, 4 bytes for first, and a weight and a place a
    // channel: 4 + 4 + 2 = 10 for a plane, 12 + 4 + 6 = 22 for BGR.
    return bytes_a_column * size_t(size.width) > work.size() ? out_of_range : ok;
}
}

int resize_bilinear_u8(std::span<uint8_t> work, In8 source, Out8 destination) {
    if (const int status = check(work, plane_work_bytes, source, destination, 1)) return status;
    resize_two_taps(Work(work), source, destination, 1, by_centres);
    return ok;
}

int resize_bilinear_bgr(std::span<uint8_t> work, In8 source, Out8 destination) {
    if (const int status = check(work, bgr_work_bytes, source, destination, bgr_bytes)) return status;
    resize_two_taps(Work(work), source, destination, bgr_bytes, by_corners);
    return ok;
}

int resize_bilinear_yuv420sp(std::span<uint8_t> work, const KVIMOFFSCREEN* source, const KVIMOFFSCREEN* destination) {
    if (!has_both_planes(source) || !has_both_planes(destination)) return null_pointer;
    const Out8 luma = first_plane(*source), luma_out = first_plane(*destination);
    if (const int status = check(work, yuv_work_bytes, luma, luma_out, 1)) return status;
    if (luma.cols < 2 || luma.rows % 2 || luma_out.cols % 2 || luma_out.rows % 2) return out_of_range;
    resize_two_taps(Work(work), luma, luma_out, 1, by_centres);

    const Out8 chroma = chroma_plane(*source), chroma_out = written_chroma_plane(*destination);
    // Starts at the front of the same memory: the luma is finished, so its rows and tables may be
    // overwritten.
    Work again(work);
    const ColumnTaps taps = column_taps(again, by_pairs, luma.cols, luma_out.cols, luma_out.cols / 2, pair_bytes);
    for (int y = 0; y < chroma_out.rows; ++y)
        row_kernels(taps).chroma(chroma.row(by_pairs(y, luma.rows, luma_out.rows).first), &chroma_out(y, 0), taps);
    return ok;
}
