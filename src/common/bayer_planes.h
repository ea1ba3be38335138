// A Bayer frame taken apart into its four colour planes, and joined again.
//
//     cv::Mat1w planes(2 * raw.rows, raw.cols / 2);            // as many samples as the frame
//     split_bayer(raw, planes);
//     const Out16 red = plane_of(Out16(planes), site_of(pattern, channel_r));
//     join_bayer(planes, raw);
//
// The planes lie one below the other, in the order of the sites of a cell. An odd last row or column isn't in them.
#pragma once
#include "common/bayer.h"
#include "common/parallel.h"
#include "common/view.h"

template <class T> View<T> plane_of(View<T> planes, int site) {
    const int rows = planes.rows / 4;
    return planes.part({0, site * rows, planes.cols, rows});
}

// A row of two planes from the frame's.
inline void split_row(const uint16_t* from, std::span<uint16_t> left, std::span<uint16_t> right) {
    for (size_t x = 0; x < left.size(); ++x) {
        left[x] = from[2 * x];
        right[x] = from[2 * x + 1];
    }
}

inline void split_bayer(In16 raw, Out16 planes) {
    INVARIANT(planes.rows == raw.rows / 2 * 4 && planes.cols == raw.cols / 2);
    parallel_rows(planes.rows / 4 * 2, [&](int y) {
        const int site = 2 * (y & 1);
        split_row(&raw(y, 0), plane_of(planes, site).row(y / 2), plane_of(planes, site + 1).row(y / 2));
    });
}

// A row of the frame from the rows of its two planes.
inline void join_row(std::span<const uint16_t> left, std::span<const uint16_t> right, uint16_t* to) {
    for (size_t x = 0; x < left.size(); ++x) {
        to[2 * x] = left[x];
        to[2 * x + 1] = right[x];
    }
}

inline void join_bayer(In16 planes, Out16 raw) {
    INVARIANT(planes.rows == raw.rows / 2 * 4 && planes.cols == raw.cols / 2);
    parallel_rows(planes.rows / 4 * 2, [&](int y) {
        const int site = 2 * (y & 1);
        join_row(plane_of(planes, site).row(y / 2), plane_of(planes, site + 1).row(y / 2), &raw(y, 0));
    });
}
