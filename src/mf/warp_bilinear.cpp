/*
 * Reads a gray image at fractional places given by two maps and blends the four pixels around
 * each, first down, then across, in Q7 integers. Rows run in parallel into a new image, so source
 * and destination may be the same.
 */
#include "mf/warp_bilinear.h"

#include <algorithm>

#include "common/parallel.h"
#include "common/view.h"

namespace {
void warp_row(In8 in, std::span<const float> from_x, std::span<const float> from_y, std::span<uint8_t> out) {
    for (size_t x = 0; x < out.size(); ++x) {
        const int whole_x = int(from_x[x]), whole_y = int(from_y[x]);
        const int across = int((from_x[x] - float(whole_x)) * 128);   // Q7
        const int down = int((from_y[x] - float(whole_y)) * 128);
        // Stops at the last pixel but one, so that the right and lower neighbours exist.
        const uint8_t* const upper = &in(std::clamp(whole_y, 0, in.rows - 2), std::clamp(whole_x, 0, in.cols - 2));
        const uint8_t* const lower = upper + in.pitch;
        const int left = upper[0] * 128 + (lower[0] - upper[0]) * down;
        const int right = upper[1] * 128 + (lower[1] - upper[1]) * down;
        // Both Q7 steps are undone at once: halfway between 100 and 200, (12800 * 128 + 12800 *
        // 64) >> 14 = 150.
        out[x] = uint8_t(uint32_t(left * 128 + (right - left) * across) >> 14);
    }
}
}

void pmx::warpBilinear(const cv::Mat& src, cv::Mat& dst, const cv::Mat& mapX, const cv::Mat& mapY) {
    INVARIANT(src.type() == ((0) | ((1 - 1) << 3)));   // CV_8UC1
    if (src.rows < 2 || src.cols < 2) return src.copyTo(dst);   // without four pixels nothing lies between them
    cv::Mat warped(src.size(), CV_8UC1);
    const In8 in = src;
    const InF from_x = mapX, from_y = mapY;
    const Out8 out = warped;
    parallel_rows(out.rows, [&](int y) { warp_row(in, from_x.row(y), from_y.row(y), out.row(y)); });
    dst = warped;   // which may have been src
}
