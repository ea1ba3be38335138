// What the demosaics that follow edges have in common.
#include <algorithm>

#include "common/fixed_point.h"
#include "common/parallel.h"
#include "isp/demosaic_methods.h"

namespace raw_engine {

Base_Demosaic::Base_Demosaic(const cv::Mat& raw_img, const cv::Mat& out_img, _tag_NOR_BAYER_PATITEMN pattern)
    : width(raw_img.cols), height(raw_img.rows), mosaic{pattern} {
    // CV_16SC1 or CV_16UC1
    INVARIANT(raw_img.type() == ((3) | ((1 - 1) << 3)) || raw_img.type() == ((2) | ((1 - 1) << 3)));
    raw = raw_img;
    out = out_img;
}

// Colours repeat every second column, so one lookup serves the even places of a row and another
// the odd ones. The other two channels of a pixel stay as they were.
void Base_Demosaic::pre_interpolate() {
    parallel_rows(height, [&](int y) {
        for (int first = 0; first < 2; ++first) {
            const int colour = mosaic.colour(y, first);
            for (int x = first; x < width; x += 2) out(y, x)[colour] = raw(y, x);
        }
    });
}

void Base_Demosaic::average_border(int border, bool rounds) {
    const auto average = [&](int y, int x) {
        int sum[3] = {}, count[3] = {};
        for (int row = std::max(y - 1, 0); row < std::min(y + 2, height); ++row)
            for (int col = std::max(x - 1, 0); col < std::min(x + 2, width); ++col) {
                sum[mosaic.colour(row, col)] += raw(row, col);
                ++count[mosaic.colour(row, col)];
            }
        // With at least two rows and columns, the window holds a 2 x 2 cell even at a corner, so
        // no count is 0. A sum of 7 over 2 samples gives 4 rounded and 3 cut off.
        for (const int c : {red, green, blue})
            out(y, x)[c] = uint16_t(quotient(sum[c] + (rounds ? count[c] / 2 : 0), count[c]));
        out(y, x)[mosaic.colour(y, x)] = raw(y, x);
    };
    parallel_rows(height, [&](int y) {
        const bool whole_row = y < border || y >= height - border;
        const int left_end = whole_row ? width : std::min(border, width);
        for (int x = 0; x < left_end; ++x) average(y, x);
        // Starts no earlier than the left part ended: with width 6 and border 4, the first loop
        // takes 0 to 3, this one 4 and 5.
        for (int x = std::max(width - border, left_end); x < width; ++x) average(y, x);
    });
}

}
