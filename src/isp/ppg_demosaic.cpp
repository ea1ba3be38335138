// Patterned pixel grouping: green first, then red and blue by their differences to it. All values are signed.
#include <algorithm>
#include <cstdlib>
#include <vector>

#include "common/parallel.h"
#include "isp/demosaic_methods.h"

namespace raw_engine {
namespace {
constexpr int green_reach = 3;   // px
constexpr int channels = 3;

int16_t saturated(int value) { return int16_t(std::clamp(value, INT16_MIN, INT16_MAX)); }

// How much the samples change along a line.
int gradient(const int16_t* at, ptrdiff_t step) {
    const auto change = [&](int from, int to) { return std::abs(at[from * step] - at[to * step]); };
    return 3 * (change(-2, 0) + change(2, 0) + change(1, -1)) + 2 * (change(3, 1) + change(-3, -1));
}

// Twice a colour that a pixel lacks, from two neighbours on opposite sides that have it.
int twice_colour(const int16_t* pixel, ptrdiff_t step, int colour) {
    const int16_t *const before = pixel - step, *const after = pixel + step;
    return before[colour] + after[colour] + 2 * pixel[green] - before[green] - after[green];
}

// How much that colour and green change between them.
int change_across(const int16_t* pixel, ptrdiff_t step, int colour) {
    const int16_t *const before = pixel - step, *const after = pixel + step;
    return std::abs(before[colour] - after[colour]) + std::abs(before[green] - pixel[green]) +
           std::abs(after[green] - pixel[green]);
}

void find_green(InS16 raw, View<cv::Vec3s> out, Mosaic mosaic, int y, int16_t* chosen) {
    const int first = mosaic.first_coloured(y, green_reach), count = (raw.cols - green_reach - first + 1) / 2;
    for (int i = 0; i < count; ++i) {
        const int16_t* const at = &raw(y, first + 2 * i);
        const int along_row = green_along(at, 1), along_column = green_along(at, raw.pitch);
        chosen[i] = int16_t(gradient(at, raw.pitch) > gradient(at, 1) ? along_row : along_column);
    }
    for (int i = 0; i < count; ++i) out(y, first + 2 * i)[green] = chosen[i];
}

// Reads only green and the samples themselves, and writes neither.
void find_red_and_blue(View<cv::Vec3s> out, Mosaic mosaic, int y) {
    const int beside = mosaic.colour_of_row(y), other = opposite(beside);
    const ptrdiff_t right = channels, down = channels * out.pitch;
#ifdef __clang__      // which can't see that, and would fall back to one pixel at a time
#pragma clang loop vectorize(assume_safety)
#endif
    for (int x = mosaic.first_green(y, 1); x < out.cols - 1; x += 2) {
        int16_t* const pixel = reinterpret_cast<int16_t*>(&out(y, x));
        pixel[beside] = saturated(twice_colour(pixel, right, beside) >> 1);
        pixel[other] = saturated(twice_colour(pixel, down, other) >> 1);
    }
#ifdef __clang__
#pragma clang loop vectorize(assume_safety)
#endif
    for (int x = mosaic.first_coloured(y, 1); x < out.cols - 1; x += 2) {
        int16_t* const pixel = reinterpret_cast<int16_t*>(&out(y, x));
        const int falling = twice_colour(pixel, down + right, other), rising = twice_colour(pixel, down - right, other);
        const int for_rising = change_across(pixel, down + right, other) - change_across(pixel, down - right, other);
        // The smoother diagonal twice, or each once.
        pixel[other] = saturated(((for_rising > 0 ? rising : falling) + (for_rising < 0 ? falling : rising)) >> 2);
    }
}
}

void PPG_Demosaic::run_demosic() {
    pre_interpolate();
    fill_border(green_reach);
    const InS16 samples(reinterpret_cast<const int16_t*>(raw.data), height, width, raw.pitch);
    const View<cv::Vec3s> pixels(reinterpret_cast<cv::Vec3s*>(out.data), height, width, out.pitch);
    parallel_bands(height - 2 * green_reach, [&](int from, int to) {
        std::vector<int16_t> chosen(size_t(width) / 2);
        for (int row = from; row < to; ++row) find_green(samples, pixels, mosaic, green_reach + row, chosen.data());
    });
    parallel_rows(height - 2, [&](int row) { find_red_and_blue(pixels, mosaic, 1 + row); });
}

}
