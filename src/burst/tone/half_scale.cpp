/*
 * Halves and doubles planes with small filters in whole numbers, rounded to the nearest. Rows are
 * written in parallel while others are still being read, so source and destination must be
 * separate planes.
 */
#include "burst/tone/half_scale.h"

#include "common/parallel.h"

namespace {
// Mirrored at the ends, where 1, 2, 1 so comes to 2, 2.
int before(int at, int length) { return at > 0 ? at - 1 : std::min(1, length - 1); }
// For the last of 5 samples, at 4, this gives 3, the same as `before`.
int behind(int at, int length) { return at + 1 < length ? at + 1 : std::max(at - 1, 0); }
}

void QHDRP_Downsample2x(InS16 full, OutS16 half) {
    parallel_rows(half.rows, [&](int y) {
        const int16_t* const above = &full(before(2 * y, full.rows), 0);
        const int16_t* const here = &full(2 * y, 0);
        const int16_t* const below = &full(behind(2 * y, full.rows), 0);
        const auto column = [&](int x) { return above[x] + 2 * here[x] + below[x]; };
        const auto mean = [&](int left, int x, int right) {
            return int16_t((column(left) + 2 * column(x) + column(right) + 8) >> 4);
        };
        // Here 2 * x + 1 lies within the full row without a check; only the two ends need the
        // mirrored neighbours.
        for (int x = 1; x < half.cols - 1; ++x) half(y, x) = mean(2 * x - 1, 2 * x, 2 * x + 1);
        for (const int x : {0, half.cols - 1})
            half(y, x) = mean(before(2 * x, full.cols), 2 * x, behind(2 * x, full.cols));
    });
}

void QHDRP_Upsample2x(OutS16 full, InS16 half) {
    parallel_rows(full.rows, [&](int y) {
        const int16_t* const upper = &half(y / 2, 0);
        // An even row gets the same source row twice, an odd one the two around it. The last of 8
        // rows would ask for row 4 of 4 and gets row 3.
        const int16_t* const lower = &half(std::min((y + 1) / 2, half.rows - 1), 0);
        const auto mean = [&](int left, int right) {
            return int16_t((upper[left] + upper[right] + lower[left] + lower[right] + 2) >> 2);
        };
        const int last = half.cols - 1;
        for (int x = 0; x < last; ++x) {
            full(y, 2 * x) = mean(x, x);
            full(y, 2 * x + 1) = mean(x, x + 1);
        }
        // This is one column when the full width is odd, and two when it is even.
        for (int x = 2 * last; x < full.cols; ++x) full(y, x) = mean(last, last);
    });
}
