/*
 * Measures local detail as blurred edge strength, then sets a frame's against the reference's.
 * QHDRP_StructureMap makes a green guide, takes its Sobel gradient, blurs that and averages 2 x 2
 * pixels into one byte. The scratch is overwritten from step to step, so nothing in it lasts.
 * structure_ratio needs the finished maps of both frames and replaces the frame's own.
 */
#include "burst/structure_map.h"

#include <algorithm>
#include <cmath>

namespace {
// At the edges, that of the pixel further in.
void QHDRP_SobelMagnitude(In8 in, Out8 out, uint32_t* squares) {
    const int last = in.cols - 1;
    for (int y = 1; y < in.rows - 1; ++y) {
        const uint8_t *const above = &in(y - 1, 0), *const here = &in(y, 0), *const below = &in(y + 1, 0);
        const auto column = [&](int x) { return above[x] + 2 * here[x] + below[x]; };
        const auto rise = [&](int x) { return below[x] - above[x]; };
        for (int x = 1; x < last; ++x) {
            const int across = (column(x + 1) - column(x - 1) + 2) >> 2;
            const int down = (rise(x - 1) + 2 * rise(x) + rise(x + 1) + 2) >> 2;
            // Halving the sum keeps the root within a byte. A step from 0 to 100 has across = 100
            // and down = 0, which makes 5000 and a root of 71.
            squares[x] = uint32_t(across * across + down * down + 1) >> 1;
        }
        uint8_t* const row = &out(y, 0);
        for (int x = 1; x < last; ++x) row[x] = uint8_t(std::sqrt(float(squares[x])) + 0.5f);   // at most 255
        row[0] = row[1];
        row[last] = row[last - 1];
    }
    // Comes after the loop, as row 1 must have its end pixels before it can supply the corners.
    std::ranges::copy(out.row(1), out.row(0).begin());
    std::ranges::copy(out.row(out.rows - 2), out.row(out.rows - 1).begin());
}

uint32_t binomial(uint32_t a, uint32_t b, uint32_t c, uint32_t d, uint32_t e) { return a + 4 * (b + d) + 6 * c + e; }

// Beyond an edge the pixels at it repeat.
void QHDRP_Blur5x5(In8 in, Out8 out, uint32_t* scratch) {
    const int cols = in.cols;
    // Two places before the row and two behind it hold repeated pixels, so the scratch needs at
    // least cols + 4.
    uint32_t* const sums = scratch + 2;
    for (int y = 0; y < in.rows; ++y) {
        const uint8_t* rows[5];
        for (int i = 0; i < 5; ++i) rows[i] = &in(std::clamp(y + i - 2, 0, in.rows - 1), 0);
        for (int x = 0; x < cols; ++x) sums[x] = binomial(rows[0][x], rows[1][x], rows[2][x], rows[3][x], rows[4][x]);
        sums[-2] = sums[-1] = sums[0];
        sums[cols + 1] = sums[cols] = sums[cols - 1];
        uint8_t* const row = &out(y, 0);
        for (int x = 0; x < cols; ++x)
            row[x] = uint8_t((binomial(sums[x - 2], sums[x - 1], sums[x], sums[x + 1], sums[x + 2]) + 128) >> 8);
    }
}
}

void QHDRP_StructureMap(In16 tile, int pattern, const GuideTone& tone, Out8 planes, uint32_t* scratch, Out8 map) {
    const int rows = planes.rows / 2;
    const Out8 green = planes.part({0, 0, planes.cols, rows}), gradient = planes.part({0, rows, planes.cols, rows});
    QHDRP_GreenGuideHalf(tile, green, pattern, tone, gradient, scratch);
    QHDRP_SobelMagnitude(green, gradient, scratch);
    // The blur reads rows above the one it writes, so it can't work in place. The green plane is
    // free once the gradient exists.
    const Out8 blurred = green;
    QHDRP_Blur5x5(gradient, blurred, scratch);
    for (int y = 0; y < map.rows; ++y) {
        const uint8_t *const upper = &blurred(2 * y, 0), *const lower = &blurred(2 * y + 1, 0);
        for (int x = 0; x < map.cols; ++x)
            map(y, x) = uint8_t((upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1] + 2) >> 2);
    }
}

void structure_ratio(Out8 map, In8 reference) {
    constexpr int least_detail = 3, least_ratio = 102, most_ratio = 153;
    for (int y = 0; y < map.rows; ++y)
        for (int x = 0; x < map.cols; ++x) {
            const int detail = reference(y, x);
            // The test also keeps zero out of the division. Against a reference of 40, 44 gives
            // 140, or 1.09, while 20 gives 64 and is raised to 102.
            const int ratio = detail < least_detail ? neutral_structure : map(y, x) * neutral_structure / detail;
            map(y, x) = uint8_t(std::clamp(ratio, least_ratio, most_ratio));
        }
}
