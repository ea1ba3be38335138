/*
 * Small filters for planes of 8-bit samples. Gauss, maximum and minimum work in two passes, one
 * along the columns and one along the rows, with the result of the first in the caller's scratch
 * memory; the median reads its nine samples straight from the source. All check their planes first
 * and return a status, and each treats the border in its own way.
 */
#include "ai/image/filters.h"

#include <algorithm>

namespace {
int check_planes(In8 source, Out8 destination, bool has_scratch) {
    if (!source.data || !destination.data || !has_scratch) return null_pointer;
    // Two samples each way are the least that extreme3x3 can do with, as it reads the neighbour of
    // the first and of the last column.
    return source.cols < 2 || source.rows < 2 || source.size() != destination.size() ? out_of_range : ok;
}

void copy_row(In8 from, Out8 to, int y) { std::ranges::copy(from.row(y), to.row(y).begin()); }

// Around the middle one of five samples that lie `step` apart.
uint8_t binomial(const uint8_t* middle, ptrdiff_t step) {
    // The weights add up to 16, so the shift brings the sum back to 0 … 255. It rounds down: a
    // single 100 among zeros gives 600 >> 4 = 37.
    const int sum = middle[-2 * step] + 4 * middle[-step] + 6 * middle[0] + 4 * middle[step] + middle[2 * step];
    return uint8_t(sum >> 4);
}

constexpr auto larger = [](uint8_t a, uint8_t b) { return a > b ? a : b; };
constexpr auto smaller = [](uint8_t a, uint8_t b) { return a < b ? a : b; };
// For 5, 9 and 7: the smaller of the first two is 5, the larger one cut down to the third is 7,
// and the larger of 5 and 7 is the median.
uint8_t middle_of(uint8_t a, uint8_t b, uint8_t c) { return larger(smaller(a, b), smaller(larger(a, b), c)); }

template <class Pick> int extreme3x3(In8 source, Out8 destination, uint8_t* scratch, Pick pick) {
    if (const int status = check_planes(source, destination, scratch)) return status;
    // The first pass writes only here and the second reads only from here, so source and
    // destination may be the same plane.
    const Out8 across = packed_rows(scratch, source.size());
    const int last = source.cols - 1;
    for (int y = 0; y < source.rows; ++y) {
        const uint8_t* const in = &source(y, 0);
        uint8_t* const out = &across(y, 0);
        out[0] = pick(in[0], in[1]);
        for (int x = 1; x < last; ++x) out[x] = pick(pick(in[x - 1], in[x]), in[x + 1]);
        out[last] = pick(in[last - 1], in[last]);
    }
    for (int y = 0; y < source.rows; ++y) {
        // At the top and bottom the row itself stands in for the missing one. Picking a value
        // twice changes neither a maximum nor a minimum.
        const uint8_t *const above = &across(std::max(y - 1, 0), 0), *const here = &across(y, 0),
                      *const below = &across(std::min(y + 1, source.rows - 1), 0);
        uint8_t* const out = &destination(y, 0);
        for (int x = 0; x <= last; ++x) out[x] = pick(pick(above[x], here[x]), below[x]);
    }
    return ok;
}

// Of the three rows, sorted each: the median of nine lies between their largest low, their middle and their least high.
uint8_t median_around(const uint8_t* centre, ptrdiff_t pitch) {
    // Both start at the value that can't win. For the rows 1 2 3, 4 5 6 and 7 8 9 the largest low
    // is 7, the least high 3 and the middle of the middles 5; the median of these three is 5.
    uint8_t largest_low = 0, least_high = 255, middles[3];
    for (int i = 0; i < 3; ++i) {
        const uint8_t* const row = centre + (i - 1) * pitch;
        largest_low = larger(largest_low, smaller(smaller(row[-1], row[0]), row[1]));
        least_high = smaller(least_high, larger(larger(row[-1], row[0]), row[1]));
        middles[i] = middle_of(row[-1], row[0], row[1]);
    }
    return middle_of(largest_low, middle_of(middles[0], middles[1], middles[2]), least_high);
}
}

int gauss5x5_u8(In8 source, Out8 destination, uint8_t* scratch) {
    if (const int status = check_planes(source, destination, scratch)) return status;
    constexpr int reach = 2;
    const int width = source.cols, height = source.rows;
    const Out8 down = packed_rows(scratch, source.size());
    for (int y = 0; y < height; ++y) {
        // The two outer rows lack neighbours and are only smoothed along the row, as the two outer
        // columns are only along the column. With fewer than five rows, no row is smoothed
        // downwards.
        if (y < reach || y >= height - reach) copy_row(source, down, y);
        else for (int x = 0; x < width; ++x) down(y, x) = binomial(&source(y, x), source.pitch);
    }
    for (int y = 0; y < height; ++y) {
        copy_row(down, destination, y);
        for (int x = reach; x < width - reach; ++x) destination(y, x) = binomial(&down(y, x), 1);
    }
    return ok;
}

int max3x3_u8(In8 source, Out8 destination, uint8_t* scratch) {
    return extreme3x3(source, destination, scratch, larger);
}

int min3x3_u8(In8 source, Out8 destination, uint8_t* scratch) {
    return extreme3x3(source, destination, scratch, smaller);
}

// Border samples are copied unchanged. The planes must be different ones: each row still needs the
// unfiltered row above it.
int median3x3_u8(In8 source, Out8 destination) {
    if (const int status = check_planes(source, destination, true)) return status;
    for (int y = 0; y < source.rows; ++y) {
        copy_row(source, destination, y);
        if (y == 0 || y == source.rows - 1) continue;
        for (int x = 1; x < source.cols - 1; ++x) destination(y, x) = median_around(&source(y, x), source.pitch);
    }
    return ok;
}
