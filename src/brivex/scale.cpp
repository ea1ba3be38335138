/*
 * Converts samples through tables computed once for all 65536 values, so that a frame costs one
 * lookup per sample. Forwards, black is taken off and the rest multiplied; inverse divides and
 * puts black back. With black 64 and a gain of 2, 100 becomes 72, and 72 becomes 100 again.
 */
#include "brivex/scale.h"

#include <algorithm>
#include <cfloat>
#include <climits>
#include <cmath>

#include "brivex/core.h"

namespace {
constexpr int table_size = 65536, middle = 32768;
}

brivex_clamp_body::brivex_clamp_body(int black, const double (&gains)[3], int outmin, int outmax, bool inverse) {
    QM_ASSERT(outmin < outmax && SHRT_MIN <= outmin && outmax <= SHRT_MAX);
    const bool equal = std::abs(gains[0] - gains[1]) <= FLT_EPSILON && std::abs(gains[0] - gains[2]) <= FLT_EPSILON;
    const int tables = equal ? 1 : 3;
    tables_ = qm::matrix(tables, table_size, CV_16SC1);
    const OutS16 out = tables_;
    // The pointers aim at the middle of a table, so negative samples can index it directly. Equal
    // gains share one table.
    for (int c = 0; c < 3; ++c) table_[c] = &out(equal ? 0 : c, middle);

    const int before = inverse ? 0 : black, after = inverse ? black : 0;
    for (int c = 0; c < tables; ++c) {
        const double factor = inverse ? 1 / gains[c] : gains[c];
        for (int i = 0; i < table_size; ++i)
            out(c, i) =
                int16_t(std::clamp(std::rint(factor * (i - middle - before)) + after, double(outmin), double(outmax)));
    }
}

void brivex_clamp_body::operator()(OutS16 frame) const {
    const int hrows = frame.rows / 2, hcols = frame.cols / 2;
    QM_ASSERT(hrows >= 2 && hcols >= 2);
    QM_ASSERT(hrows * 2 == frame.rows);
    QM_ASSERT(hcols * 2 == frame.cols);
    each_in_turn(0, frame.rows, [&](int y) {
        int16_t* const row = &frame(y, 0);
        // Even rows use tables 0 and 1, odd rows 1 and 2: both greens share the middle one.
        const int16_t* const left = table_[y & 1];
        const int16_t* const right = table_[(y & 1) + 1];
        for (int x = 0; x < frame.cols; x += 2) {
            row[x] = left[row[x]];
            row[x + 1] = right[row[x + 1]];
        }
    });
}
