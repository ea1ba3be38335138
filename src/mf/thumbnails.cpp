/*
 * Shrinks Bayer frames to previews and to single-channel thumbnails. The colour preview and the
 * luminance take block sums from each_block and pass them through preview_gamma_lut, whereas the
 * green thumbnail has a loop of its own over pairs of rows and stays linear. Levels are clamped to
 * 10 bits before they index the table, so a change to a shift or a clamp must keep that range.
 */
#include "mf/thumbnails.h"

#include <algorithm>
#include <cmath>

#include "common/fixed_point.h"
#include "common/preview_gamma.h"

namespace {
using Colour = std::array<int32_t, 3>;   // R, G, B, 10 bits, linear

// Each row adds up to 1, so neutral gray passes through unchanged.
constexpr float preview_colour_matrix[3][3] = {
    {1.6328125f, -0.6171875f, -0.015625f},
    {-0.171875f, 1.3828125f, -0.2109375f},
    {0.125f, -0.8046875f, 1.6796875f},
};

// Works from a copy because each result needs all three old values. The clamp keeps the results
// valid as indices for displayed.
void apply_matrix(Colour& colour) {
    const Colour in = colour;
    for (size_t c = 0; c < 3; ++c) {
        const float* const m = preview_colour_matrix[c];
        colour[c] = std::clamp(to_int(m[0] * float(in[0]) + m[1] * float(in[1]) + m[2] * float(in[2])), 0, 1023);
    }
}

cv::Vec3b displayed(const Colour& colour) {
    const auto level = [&](size_t c) { return uint8_t(preview_gamma_lut[size_t(colour[c])] >> 6); };
    return {level(2), level(1), level(0)};
}
}

void spit_raw_bgr_down4(const cv::Mat& src, cv::Mat& dst, cv::Mat& dst_plain, const float* gains,
                        _tag_NOR_BAYER_PATITEMN pattern, float digital_gain, int black, int depth, bool use_matrix) {
    const int src_h = src.rows, src_w = src.cols, dst_h = dst.rows, dst_w = dst.cols;
    INVARIANT(src_h >= (4 * dst_h));
    INVARIANT(src_w >= (4 * dst_w));
    INVARIANT(dst.depth() == 0 && dst.channels() == 3);

    int32_t gain[3];   // Q8
    for (int c = 0; c < 3; ++c) gain[c] = to_int(gains[c] * 256);
    const int32_t digital = to_int(digital_gain * 256);
    const View<cv::Vec3b> gained_out = dst, plain_out = dst_plain;

    each_block<Green::sum>(InS16(src), dst.size(), pattern, [&](int y, int x, const BlockSums& sums) {
        // Four samples add 2 bits and the Q8 gain 8, so a shift by `depth` leaves 10 bits; the
        // eight greens need one bit more. At a depth of 14, black 0 and gain 1, four samples of
        // 8000 give (32000 * 256) >> 14 = 500, and eight give (64000 * 256) >> 15 = 500.
        const auto level = [&](int c, int32_t sum, int samples) {
            const int64_t light = int64_t{gain[c]} * (sum - samples * black);
            return int32_t(std::clamp<int64_t>(light >> (depth + (samples == 8)), 0, 1023));
        };
        // The digital gain starts from the level that is already clamped, and the matrix comes
        // after it in both previews.
        Colour plain = {level(0, sums.r, 4), level(1, sums.g, 8), level(2, sums.b, 4)}, gained;
        for (size_t c = 0; c < 3; ++c)
            gained[c] = int32_t(std::clamp<int64_t>((int64_t{plain[c]} * digital) >> 8, 0, 1023));
        if (use_matrix) {
            apply_matrix(plain);
            apply_matrix(gained);
        }
        gained_out(y, x) = displayed(gained);
        plain_out(y, x) = displayed(plain);
    });
}

void RAWImage_G_downsample(const _tag_RAWImage& raw, cv::Mat& gray, int down_ratio) {
    const int shift = raw.bitDepth - 7;
    INVARIANT(down_ratio == 2 || down_ratio == 4);
    INVARIANT(shift >= 0);
    if (!is_bayer_pattern(raw.bayer))
        error_occurs("Bad argument", __func__, __FILE__, __LINE__, "wrong input bayer format");

    gray.create(raw.height / 2, raw.width / 2, CV_8UC1);
    // The gain is rounded to a whole number: 1.4 acts as 1.
    const uint32_t gain = uint32_t(to_int(std::round(raw.ispGain)));
    // Capping the light here keeps the product with the gain small. With a shift of 7 and a gain
    // of 4 the cap is 8193, and (8193 * 4) >> 7 = 256 still ends as 255.
    const int brightest = int(quotient(256u << shift, gain)) + 1, black = raw.blackLevel[0];   // white from there on
    // In RGGB and BGGR the upper row starts with a colour and has its green in column 1; the lower
    // row is the other way round.
    const int upper = raw.bayer == QBP_RGGB || raw.bayer == QBP_BGGR ? 1 : 0;   // column of the upper row's green
    const InS16 in = samples(raw);
    const Out8 out = gray;
    parallel_rows(out.rows, [&](int y) {
        const int16_t* const top = &in(2 * y, upper);
        const int16_t* const bottom = &in(2 * y + 1, 1 - upper);
        uint8_t* const to = &out(y, 0);
        along_row(size_t(out.cols), [=](size_t x) {
            const uint32_t light = uint32_t(std::clamp(top[2 * x] + bottom[2 * x] - 2 * black, 0, brightest));
            to[x] = uint8_t(std::min((light * gain) >> shift, 255u));
        });
    });
}

int raw_downsample_fix_for_dro(const cv::Mat& src, cv::Mat& thumb, _tag_NOR_BAYER_PATITEMN pattern, int bits) {
    const int width = src.cols, height = src.rows, thumb_w = thumb.cols, thumb_h = thumb.rows;
    INVARIANT(width >= 4 * thumb_w && height >= 4 * thumb_h);
    const Out16 out = thumb;
    // Halved pairs give green the weight of four samples, like red and blue. With 14 bits and all
    // samples at 8000 each sum is 32000, the luminance (8 * 32000) >> 7 = 2000, and the index 500.
    each_block<Green::halved_pairs>(In16(src), thumb.size(), pattern, [&](int y, int x, const BlockSums& sums) {
        out(y, x) = uint16_t(preview_gamma_lut[size_t(sums.luminance(bits - 7) >> 2)] >> 4);
    });
    return 0;
}

void pmx::cvtColorBGR2Max(const cv::Mat& src, cv::Mat& dst) {
    INVARIANT(!src.empty());
    INVARIANT(src.type() == ((0) | ((3 - 1) << 3)));   // CV_8UC3
    dst.create(src.size(), CV_8UC1);
    const View<const cv::Vec3b> in = src;
    const Out8 out = dst;
    parallel_rows(out.rows, [&](int y) {
        for (int x = 0; x < out.cols; ++x) out(y, x) = std::max({in(y, x)[0], in(y, x)[1], in(y, x)[2]});
    });
}
