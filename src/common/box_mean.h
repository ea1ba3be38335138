// Sums and means over a square window around each sample, at one cost for every size. Beyond an edge the samples at
// it repeat.
//
//     Buffer<uint32_t> scratch(nullptr, box_scratch(plane.cols, 1));
//     box_sums(plane, 1, scratch.data(), [&](int y, auto sum) {
//         for (int x = 0; x < plane.cols; ++x) plane(y, x) = uint8_t(sum(x) / 9);      // of 3 x 3 samples
//     });
#pragma once
#include <algorithm>
#include <cstdint>

#include "common/buffer.h"
#include "common/view.h"

// Calls each(n, sum) with the sum of the first n samples, from n = 1 on, of a row whose ends repeat so many times.
// A window's sum is the difference of two of them, so an unsigned Sum may wrap around on the way.
template <class Sum, class Sample, class Each>
void running_sums(std::span<Sample> row, int before, int behind, Each&& each) {
    Sum sum = {};
    size_t count = 0;
    for (int i = 0; i < before; ++i) each(++count, sum += row.front());
    for (const Sample& sample : row) each(++count, sum += sample);
    for (int i = 0; i < behind; ++i) each(++count, sum += row.back());
}

// How many numbers box_sums works with.
constexpr size_t box_scratch(int cols, int radius) { return size_t(2 * radius + 3) * size_t(cols + 1); }

// Calls each(y, sum) for every row from the top. Row y isn't read any more by then: the plane may take the result.
template <class Sample, class Each>
void box_sums(View<Sample> in, int radius, uint32_t* scratch, Each&& each) {
    const int window = 2 * radius + 1;
    const size_t cols = size_t(in.cols);
    uint32_t* const running = scratch;                          // of the columns, from left to right
    uint32_t* const columns = running + cols + size_t(window);  // of the rows in the window,
    uint32_t* const rows = columns + cols;                      // which are here
    std::fill_n(scratch, box_scratch(in.cols, radius), 0);
    for (int y = -radius; y < in.rows + radius; ++y) {
        const Sample* const samples = &in(std::clamp(y, 0, in.rows - 1), 0);
        uint32_t* const row = rows + size_t((y + radius) % window) * cols;
        for (size_t x = 0; x < cols; ++x) {
            columns[x] += samples[x] - row[x];
            row[x] = samples[x];
        }
        if (y < radius) continue;
        running_sums<uint32_t>(std::span(columns, cols), radius, radius,
                               [=](size_t at, uint32_t sum) { running[at] = sum; });
        each(y - radius, [=](int x) { return running[x + window] - running[x]; });
    }
}

// The mean over k x k samples, k odd and at most 257; a constant plane comes out one lower. The destination may be the
// source. -1: there is no plane; -2: k is even or below 3, or the plane is smaller than 4 x 4.
inline int box_mean_u8(In8 source, Out8 destination, uint32_t* scratch, int k) {
    if (!source.data || !destination.data || !scratch) return -1;
    if (source.cols < 4 || source.rows < 4 || k < 3 || k % 2 == 0) return -2;
    k = k <= source.cols ? k : (source.cols - 1) | 1;
    const uint32_t reciprocal = (1u << 23) / uint32_t(k * k);
    box_sums(source, k / 2, scratch, [&](int y, auto sum) {
        for (int x = 0; x < destination.cols; ++x) destination(y, x) = uint8_t((sum(x) * reciprocal) >> 23);
    });
    return 0;
}

// The mean around each sample in its place, rounded: a constant plane stays as it is. For small radii, since the
// reciprocal has 16 bits.
inline void QHDRP_BoxMeanU8(MemMgrHandle memory, Out8 plane, int radius) {
    const Buffer<uint32_t> scratch(memory, box_scratch(plane.cols, radius));
    const uint32_t area = uint32_t((2 * radius + 1) * (2 * radius + 1)), reciprocal = (area + (2 << 16)) / (2 * area);
    box_sums(plane, radius, scratch.data(), [&](int y, auto sum) {
        for (int x = 0; x < plane.cols; ++x) plane(y, x) = uint8_t((sum(x) * reciprocal + (1 << 15)) >> 16);
    });
}
