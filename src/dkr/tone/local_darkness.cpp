/*
 * Turns light into a darkness map by evening out texture in the logarithmic domain. ltm_base_layer
 * takes logarithms, has ltm_pyramid_smooth find the surroundings, then smooths the squared
 * distance from them into a local contrast, by which it rescales the distance of each pixel. The
 * smoothing halves the image with ltm_downsample2 until its shorter side is one pixel, then climbs
 * back with ltm_upsample_blend, overwriting each level with its blend on the way.
 */
#include "dkr/tone/local_darkness.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "common/fixed_point.h"
#include "common/parallel.h"

namespace {
int32_t mean(InS16 image) {
    int32_t sum = 0;
    for (int y = 0; y < image.rows; ++y) {
        const std::span<const int16_t> row = image.row(y);
        sum += std::accumulate(row.begin(), row.end(), 0) / image.cols;
    }
    return sum / image.rows;
}

// Between four samples, a quarter of the way from the second to the third or, when odd, three quarters.
int32_t between(int32_t a, int32_t b, int32_t c, int32_t d, bool odd) {
    // The weights add up to 32, so a flat stretch keeps its value and the shift by 5 is the
    // division. Odd leans on b, even on c: for 0, 0, 32, 32 they give 8 and 24.
    return (odd ? 25 * b + 9 * c - a - d : 9 * b + 25 * c - a - d) >> 5;
}

// Of the coarse image, enlarged smoothly, and of the fine one these shares.
void ltm_upsample_blend(MemMgrHandle manager, InS16 coarse, InS16 fine, OutS16 out, double coarse_share,
                        double fine_share) {
    const int32_t a = int32_t(coarse_share * 256 + 0.5), b = to_int(fine_share * 256 + 0.5);
    const int below = coarse.rows, right = coarse.cols - 1;
    const Buffer<int16_t> memory(manager, size_t(below + 1) * size_t(coarse.cols));
    const OutS16 smoothed(memory.data(), below + 1, coarse.cols);   // one more row stands for all beyond the edge
    parallel_rows(smoothed.rows, [&](int y) {
        const int16_t *const row = &coarse(std::min(y, below - 1), 0), *const above = &coarse(std::max(y - 1, 0), 0);
        const int16_t* const under = &coarse(std::min(y + 1, below - 1), 0);
        const auto vertical = [&](int x) { return (above[x] + 2 * row[x] + under[x]) >> 2; };
        for (int x = 0; x <= right; ++x)
            smoothed(y, x) =
                int16_t((vertical(std::max(x - 1, 0)) + 2 * vertical(x) + vertical(std::min(x + 1, right))) >> 2);
    });

    parallel_bands(out.rows, [&](int from, int to) {
        // A row between the smoothed ones, two samples wider on either side.
        std::vector<int32_t> padded(size_t(coarse.cols) + 4);
        int32_t* const row = padded.data() + 2;
        for (int y = from; y < to; ++y) {
            // Fine rows 0 and 1 both lie nearest to coarse row 0, on opposite sides of it. So row
            // 0 starts at -2 and row 1 at -1, and the clamp repeats the edge rows.
            const int first = (y >> 1) - 2 + (y & 1);
            const int16_t* s[4];
            for (int i = 0; i < 4; ++i) s[i] = &smoothed(std::clamp(first + i, 0, below), 0);
            for (int x = 0; x <= right; ++x) row[x] = between(s[0][x], s[1][x], s[2][x], s[3][x], y & 1);
            row[-2] = row[-1] = row[0];
            row[right + 1] = row[right + 2] = row[right];
            for (int x = 0; x < std::min(out.cols, 2 * coarse.cols); ++x) {
                const int32_t* const r = row + (x >> 1) - 2 + (x & 1);
                // fine is read at the very pixel being written, so out may be the same image.
                out(y, x) = int16_t((between(r[0], r[1], r[2], r[3], x & 1) * a + fine(y, x) * b) >> 8);
            }
            for (int x = 2 * coarse.cols; x < out.cols; ++x) out(y, x) = out(y, x - 1);
        }
    });
}
}

SmallImage ltm_downsample2(MemMgrHandle manager, InS16 source) {
    const int rows = source.rows / 2, cols = source.cols / 2;
    SmallImage half = {Buffer<int16_t>(manager, size_t(rows) * size_t(cols)), {}, 0};
    half.image = {half.pixels.data(), rows, cols};

    int32_t correction = 0;
    if (source.rows % 2 || source.cols % 2) {
        int64_t even_sum = 0, sum = 0;
        for (int y = 0; y < source.rows; ++y)
            for (int x = 0; x < source.cols; ++x) {
                sum += source(y, x);
                if (y < 2 * rows && x < 2 * cols) even_sum += source(y, x);
            }
        const double even = 4.0 * rows * cols, all = double(source.rows) * source.cols;
        correction = int32_t((double(sum - even_sum) * even - double(even_sum) * (all - even)) / (all * even));
        if (std::abs(double(sum) / all) <= 5) {   // near 0 the quotient is cut off by too much
            const auto corrected = [&] { return double(even_sum) + correction * even; };
            if (sum >= 0) while (corrected() < double(sum)) ++correction;
            else while (corrected() > double(sum)) --correction;
        }
    }

    int64_t sum = 0;
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < cols; ++x) {
            const int16_t *const top = &source(2 * y, 2 * x), *const bottom = &source(2 * y + 1, 2 * x);
            half.image(y, x) = int16_t(correction + ((top[0] + top[1] + bottom[0] + bottom[1]) >> 2));
            sum += half.image(y, x);
        }
    half.mean = double(sum) / (double(rows) * cols);
    return half;
}

void ltm_pyramid_smooth(MemMgrHandle manager, InS16 source, OutS16 destination) {
    const int32_t source_mean = mean(source);
    // Brings a level to the mean of the source. Close to 0 the quotient of two means is noise, and shadows would jump
    // in brightness from burst to burst.
    const auto scale = [&](const SmallImage& level) {
        return std::abs(level.mean) <= 64 ? 1 : source_mean / level.mean;
    };

    std::vector<SmallImage> levels;
    // A level is halved as long as the one before it measures at least 4 both ways, which means
    // that it has at least 2 itself. From 16 x 16 this gives 8, 4, 2 and 1.
    for (InS16 finer = source, halved; levels.empty() || std::min(halved.rows, halved.cols) >= 4;) {
        levels.push_back(ltm_downsample2(manager, finer));
        halved = finer;
        finer = levels.back().image;
    }
    const SmallImage& coarsest = levels.back();
    const double factor = scale(coarsest);
    for (int16_t& v : coarsest.pixels) v = int16_t(int32_t(v * factor + 0.5));

    for (size_t i = levels.size(); i-- > 0;) {
        // The first step up takes 0.9 of the finer level, the next 0.585, then 0.38, so large
        // areas keep more weight towards the fine end.
        const double share = 0.9 * std::pow(0.65, double(levels.size() - 1 - i));   // of the finer level
        const InS16 finer = i ? levels[i - 1].image : source;
        const OutS16 out = i ? levels[i - 1].image : destination;
        // The blend in level i - 1 is the coarse image of the next round. Its scale rests on the
        // mean stored when it was made; the source has the right mean already.
        ltm_upsample_blend(manager, levels[i].image, finer, out, 1 - share, i ? share * scale(levels[i - 1]) : share);
    }
}

void ltm_base_layer(MemMgrHandle manager, In16 linear, OutS16 darkness) {
    const size_t size = size_t(linear.rows) * size_t(linear.cols);
    const Buffer<int16_t> log_memory(manager, size), smooth_memory(manager, size), contrast_memory(manager, size);
    const OutS16 light(log_memory.data(), linear.rows, linear.cols);            // logarithms, around 0
    const OutS16 surroundings(smooth_memory.data(), linear.rows, linear.cols);
    const OutS16 contrast(contrast_memory.data(), linear.rows, linear.cols);    // against them; first its square

    std::array<int16_t, 4096> logarithm;
    // Adding 30 keeps the logarithm finite at 0 and holds the deepest shadows together. Results
    // run from 3482 to 8524 and fit 16 bits.
    for (size_t i = 0; i < logarithm.size(); ++i) logarithm[i] = int16_t(1024 * float(std::log(double(i + 30))));
    const auto each_pixel = [&](auto&& body) {
        parallel_rows(linear.rows, [&](int y) {
            for (int x = 0; x < linear.cols; ++x) body(y, x);
        });
    };

    each_pixel([&](int y, int x) { light(y, x) = logarithm[linear(y, x)]; });
    constexpr double middle = 6346.242693651715;   // 1024 · ln(0.12 · 4096)
    // Zero lies halfway from the average to a fixed middle, plus half a logarithmic unit: an
    // average of 5346 gives 5346 + 1012 = 6358.
    const int32_t average = mean(light), origin = average + int32_t((middle - average) * 0.5 + 512);
    each_pixel([&](int y, int x) { light(y, x) = int16_t(light(y, x) - origin); });

    ltm_pyramid_smooth(manager, light, surroundings);
    each_pixel([&](int y, int x) {
        const int32_t d = light(y, x) - surroundings(y, x);
        // The unsigned product of a negative d wraps round to the true square, where a signed one
        // could overflow: -2048 gives 4096.
        contrast(y, x) = int16_t(std::min((uint32_t(d) * uint32_t(d)) >> 10, 32767u));
    });
    ltm_pyramid_smooth(manager, contrast, contrast);
    each_pixel([&](int y, int x) {
        // Blending can dip below 0, since between has negative weights, so that is cut off first.
        // The 64 puts a floor of 256 under the root: flat areas do not get their noise blown up,
        // and the division below does not meet zero.
        contrast(y, x) = int16_t(std::sqrt(1024.0 * (std::max<int>(contrast(y, x), 0) + 64)));
    });

    const int32_t usual = int32_t(1024 * std::sqrt(mean(contrast) / 1024.0));
    each_pixel([&](int y, int x) {
        const int64_t d = (int64_t{light(y, x) - surroundings(y, x)} * usual) >> 4;
        // The shifts and 524288 cancel out to d · usual / contrast: 100 with 512 and 256 gives
        // 200. Where contrast equals usual, light drops out and about -surroundings is left,
        // whatever the texture.
        darkness(y, x) = int16_t(((d * (524288 / contrast(y, x))) >> 15) - light(y, x));
    });
}
