// Rows on all cores. Each row writes only its own output, and what it throws arrives at the caller.
//
//     parallel_rows(out.rows, [&](int y) { ... });
//     parallel_bands(out.rows, [&](int from, int to) { Scratch s; for (int y = from; y < to; ++y) ... });
//     parallel_strips(out.rows, [&](int from, int to) { cv::Mat rows_of_scratch; ... });
//     copy_rows(in, out);
//
// The result never depends on how the rows are spread. Only one caller at a time gets helpers from OpenCV's pool:
// a second one, from another thread, works through its rows alone.
#pragma once
#include <algorithm>
#include <future>
#include <numeric>
#include <random>
#include <vector>

#include <opencv2/core.hpp>

// For tests: not 0 makes every loop run on the calling thread, row by row in a shuffled order, so that a row that
// leans on its neighbour fails every time.
inline unsigned shuffled_rows_seed = 0;

template <class Body> void parallel_bands(int rows, Body&& body) {
    if (rows <= 0) return;
    if (shuffled_rows_seed) {
        std::vector<int> order(static_cast<size_t>(rows));
        std::iota(order.begin(), order.end(), 0);
        std::shuffle(order.begin(), order.end(), std::mt19937(shuffled_rows_seed));
        for (const int y : order) body(y, y + 1);
        return;
    }
#ifdef __SANITIZE_THREAD__   // which doesn't see how OpenCV's pool hands over its work
    std::vector<std::future<void>> bands;
    const auto quarter = [&](int i) { body(rows * i / 4, rows * (i + 1) / 4); };
    for (int i = 0; i < 4; ++i) bands.push_back(std::async(std::launch::async, quarter, i));
    for (std::future<void>& band : bands) band.get();   // when one throws, the others' destructors wait
#else
    cv::parallel_for_(cv::Range(0, rows), [&](const cv::Range& band) { body(band.start, band.end); });
#endif
}

template <class Body> void parallel_rows(int rows, Body&& body) {
    parallel_bands(rows, [&](int from, int to) {
        for (int y = from; y < to; ++y) body(y);
    });
}

// Calls visit(x) for the samples of a row that may be written onto itself. clang would find that the two overlap, and
// fall back to one sample at a time. So would both compilers where bytes are written, which may be anything's, unless
// visit captures by value.
template <class Visit> void along_row(size_t cols, Visit&& visit) {
#ifdef __clang__
#pragma clang loop vectorize(assume_safety)
#endif
    for (size_t x = 0; x < cols; ++x) visit(x);
}

// Samples of a view to another one of its size.
template <class From, class To> void copy_rows(const From& from, const To& to) {
    parallel_rows(from.rows, [&](int y) { std::ranges::copy(from.row(y), to.row(y).begin()); });
}

// From an even row, and so few rows that images of them stay in the cache from one step to the next.
template <class Body> void parallel_strips(int rows, Body&& body) {
    constexpr int strip = 32;
    parallel_rows((rows + strip - 1) / strip, [&](int i) { body(i * strip, std::min((i + 1) * strip, rows)); });
}
