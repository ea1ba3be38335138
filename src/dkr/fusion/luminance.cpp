/*
 * Separates raw samples into a gamma-coded luminance and the ratio of each sample to the linear
 * one, and multiplies the two back together. Luminance can be changed in between, and the samples
 * follow it through their ratios. calc_gammaTable serves the way out and calc_degammaTable the way
 * back; each table must cover every code that indexes it.
 */
#include "dkr/fusion/luminance.h"

#include <algorithm>
#include <cmath>

#include "common/parallel.h"
#include "isp/demosaic.h"

namespace {
constexpr float yratio_colour_matrix[9] = {
    1.6328125f, -0.6171875f, -0.015625f,
    -0.171875f, 1.3828125f, -0.2109375f,
    0.125f, -0.2046875f, 1.2796875f,
};

template <class Curve> std::vector<uint16_t> table_of(int bits, Curve&& curve) {
    const double most = (1 << bits) - 1;
    std::vector<uint16_t> table(size_t{1} << bits);
    for (size_t i = 0; i < table.size(); ++i)
        table[i] = uint16_t(most * std::min(float(curve(double(i) / most)), 1.0f));
    return table;
}
}

void bayerCvtYRatio(const cv::Mat& src, OutS16 luminance, OutS16 ratio, int pattern,
                    const std::vector<uint16_t>& gamma_table, int mode) {
    // Either way the weights add up to 16, as 3 * 1 + 13 or 3 * 2 + 10, so a grey keeps its level.
    // For 1600, 800 and 400, mode 0 gives 1475 and the others 1350.
    const int32_t of_largest = mode == 0 ? 13 : 10, of_sum = mode == 0 ? 1 : 2;   // sixteenths
    const In16 raw = src;
    parallel_strips(raw.rows, [&](int from, int to) {
        const int above = std::max(from - 2, 0), below = std::min(to + 2, raw.rows);   // whole cells beyond the strip
        cv::Mat rgb(below - above, raw.cols, CV_16SC3);
        raw_engine::demosaic(src.rowRange(above, below), rgb, pattern, raw_engine::method_bilinear);
        raw_engine::linear_srgb(rgb, yratio_colour_matrix, 14);
        std::vector<uint16_t> levels(size_t(raw.cols));
        for (int y = from; y < to; ++y) {
            const uint16_t *c = rgb.ptr<uint16_t>(y - above), *const sample = &raw(y, 0);
            int16_t* const out = &ratio(y, 0);
            for (int x = 0; x < raw.cols; ++x, c += 3) {
                const int32_t red = c[0], green = c[1], blue = c[2], largest = std::max(std::max(red, green), blue);
                const int32_t level = ((red + green + blue) * of_sum + largest * of_largest) >> 4;
                // Beside a bright edge a sample can exceed the luminance around it by far. Floats divide several at a
                // time; where one was rounded up to a whole number, that is one too many.
                const int32_t whole = sample[x] << 14;
                // The ratio is Q14, and adding 1 to the level avoids a division by zero in black.
                // A sample of 800 at level 1475 gives 8880. The cap, just under a ratio of 2, is
                // what int16_t can hold.
                const int32_t quotient = std::min(int32_t(float(whole) / float(level + 1)), 32767);
                out[x] = int16_t(quotient - (quotient * (level + 1) > whole));
                levels[size_t(x)] = uint16_t(level);
            }
            for (int x = 0; x < raw.cols; ++x) luminance(y, x) = int16_t(gamma_table[levels[size_t(x)]]);
        }
    });
}

void YRatioCvtBayer(In16 luminance, In16 ratio, Out16 out, const std::vector<uint16_t>& degamma_table) {
    // The 1 added here matches the divisor in bayerCvtYRatio: level 1475 with ratio 8880 returns
    // 799 for the original 800, since both steps round down.
    parallel_rows(out.rows, [&](int y) {
        for (int x = 0; x < out.cols; ++x)
            out(y, x) = uint16_t(((uint32_t(degamma_table[luminance(y, x)]) + 1) * ratio(y, x)) >> 14);
    });
}

std::vector<uint16_t> calc_gammaTable(int bits, float gamma) {
    const double exponent = 1 / double(gamma), knee = 0.0031308;
    const auto power = [&](double x) { return std::pow(x, exponent) * 1.055 - 0.055; };
    // Makes the straight part meet the curve at the knee, without a jump; for a gamma of 2.4 it is
    // about 12.92.
    const double slope = power(knee) / knee;
    return table_of(bits, [&](double x) { return x < knee ? slope * x : power(x); });
}

std::vector<uint16_t> calc_degammaTable(int bits, float inverse_gamma) {
    const double exponent = 1 / double(inverse_gamma), knee = 0.0031308;
    const double slope = (std::pow(knee, double(inverse_gamma)) * 1.055 - 0.055) / knee;
    const auto power = [&](double x) { return std::pow((x + 0.055) / 1.055, exponent); };
    // The limit is 0.0031308 * 12.92, which is where the forward curve puts its knee at a gamma of
    // 2.4.
    return table_of(bits, [&](double x) { return x < 0.040449936 ? x / slope : power(x); });
}
