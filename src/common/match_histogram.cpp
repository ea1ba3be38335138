#include "common/match_histogram.h"

#include <algorithm>
#include <numeric>
#include <vector>

#include "common/fixed_point.h"

namespace {
// The levels below which 0, 1, 2, … of that many equal shares of the pixels lie. They rise strictly up to 255.
std::vector<int> quantiles(const Histogram& histogram, int shares) {
    const uint64_t total = std::accumulate(histogram.begin(), histogram.end(), uint64_t{0});
    std::vector<int> levels = {0};
    uint64_t count = 0;
    int next = 0;
    for (int k = 1; k <= shares; ++k) {
        int level = 255;
        while (next < 256) {
            level = next++;
            count += histogram[level];
            if (count >= total * k / shares) break;
        }
        levels.push_back(level);
    }
    return levels;
}
}

Histogram getHist(In8 image) {
    Histogram part[4] = {};   // neighbours are often alike: counted apart, they don't wait for one another
    for (int y = 0; y < image.rows; ++y) {
        const uint8_t* const row = &image(y, 0);
        int x = 0;
        for (const int last = image.cols - 4; x <= last; x += 4)
            for (int i = 0; i < 4; ++i) ++part[i][row[x + i]];
        for (; x < image.cols; ++x) ++part[0][row[x]];
    }
    for (int level = 0; level < 256; ++level) part[0][level] += part[1][level] + part[2][level] + part[3][level];
    return part[0];
}

std::array<uint8_t, 256> histogram_match_lut(const Histogram& image, const Histogram& reference, int segments) {
    const std::vector<int> from = quantiles(image, segments), to = quantiles(reference, segments);
    const auto width = [&](int k) { return from[k] - from[k - 1]; };   // of segment k, which ends at quantile k
    const auto rise = [&](int k) { return to[k] - to[k - 1]; };
    std::array<uint8_t, 256> lut;

    for (int k = 1; k <= segments; ++k)
        for (int i = 0; i < width(k); ++i) lut[from[k - 1] + i] = uint8_t(to[k - 1] + i * rise(k) / width(k));
    std::fill(lut.begin() + from[segments], lut.end(), uint8_t(to[segments]));

    // A line through quantile k, as steep as the two segments that meet there are on average.
    const auto through = [&](int k, int steps) {
        const int slope = rise(k) * width(k + 1) + rise(k + 1) * width(k);
        return to[k] + quotient(steps * slope, 2 * width(k) * width(k + 1));
    };
    // Where the reference is brighter in the dark, or darker in the light, the outermost segments would bend towards
    // 0 and 255: the line goes on instead.
    if (to[1] > from[1] && from[2] > from[1]) {
        if (from[2] > 3) {
            for (int i = 0; i < from[1]; ++i) lut[i] = uint8_t(std::max(0, to[1] - (from[1] - i) * rise(2) / width(2)));
        } else {
            const int k = int(std::ranges::upper_bound(from, 3) - from.begin());   // at most 5, since they rise
            for (int i = 0; i < from[k]; ++i) lut[i] = uint8_t(std::max(0, through(k, i - from[k])));
        }
    }
    const int last = segments - 1;
    if (to[last] < from[last] && width(last) > 0 && width(segments) > 0)
        for (int i = 0; i < width(segments); ++i) lut[from[last] + i] = uint8_t(std::min(255, through(last, i)));
    return lut;
}

void QHDRP_ApplyLut(Out8 image, const std::array<uint8_t, 256>& lut) {
    for (int y = 0; y < image.rows; ++y)
        for (uint8_t& level : image.row(y)) level = lut[level];
}

void matchHistogram(Out8 image, In8 reference, int segments) {
    QHDRP_ApplyLut(image, histogram_match_lut(getHist(image), getHist(reference), segments));
}
