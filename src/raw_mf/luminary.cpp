/*
 * Corrects raw Bayer samples for black level, shading and gain on a 14-bit scale, and derives a
 * luminance and a gray value from each 2 × 2 cell. A `SampleCorrection` works out its shifts,
 * black levels and scale once for a frame. `calcLuminary` runs it on two rows at a time, in
 * parallel bands; `correct_beyond` runs it on the part of the frame outside a given size.
 */
#include "raw_mf/luminary.h"

#include <opencv2/core/hal/intrin.hpp>

#include "common/bayer.h"
#include "common/fixed_point.h"

namespace {
constexpr int depth = 14, white = (1 << depth) - 1;
constexpr int overflow_q10 = 1 << 25;   // what 16 signed bits can't hold

// Of four pixels, from their upper and lower samples: about a sixteenth of the two columns' larger ones together.
cv::v_int32x4 luminance(cv::v_int16x8 upper, cv::v_int16x8 lower) {
    // Sum plus difference is twice the larger sample. A column of 6400 and 3200 gives 150 + 50 =
    // 200, and two such columns give 2 · 200 + 2 · 200 = 800.
    const cv::v_int16x8 sum = (upper + lower) >> 6, difference = (upper - lower) >> 6;   // + and − saturate
    return cv::v_dotprod(sum + cv::v_reinterpret_as_s16(cv::v_abs(difference)), cv::v_setall_s16(2));
}

// Four pixels from their samples in two rows. Returns their luminance.
cv::v_int32x4 gather_sites(const int16_t* upper_row, const int16_t* lower_row, cv::Vec4s* four) {
    const cv::v_int16x8 upper = cv::v_load(upper_row), lower = cv::v_load(lower_row);
    cv::v_int32x4 left, right;   // a lane is a pair of samples
    cv::v_zip(cv::v_reinterpret_as_s32(upper), cv::v_reinterpret_as_s32(lower), left, right);
    // The first two samples of the upper row and the first two of the lower make four[0]. Each
    // store fills two pixels, so the next starts at four[2].
    cv::v_store(four[0].val, cv::v_reinterpret_as_s16(left));
    cv::v_store(four[2].val, cv::v_reinterpret_as_s16(right));
    return luminance(upper, lower);
}
}

SampleCorrection::SampleCorrection(const _tag_RAWImage& frame)
    : up_(std::max(depth - frame.bitDepth, 0)), down_(std::max(frame.bitDepth - depth, 0)) {
    for (int site = 0; site < 4; ++site) black_[site] = frame.blackLevel[channel_at(frame.bayer, site)] << up_;
    // Stretches the range above black back to full white: gain 1 and black 1024 give about 1092.
    // The floor of 1 prevents a division by zero.
    const float scale = frame.ispGain * 1024 * white / float(std::max(white - black_[0], 1));
    scale_ = std::clamp(to_int(scale + 0.5f), 0, overflow_q10);
    // Beyond this limit the scaled result is clipped anyway, so clamping `shaded` to it loses
    // nothing and keeps the product with `scale_` inside 32 bits. A scale of 1092 gives about
    // 30728.
    saturating_ = quotient(overflow_q10, scale_) + 1;
}

void SampleCorrection::operator()(int y, const uint16_t* raw, const uint16_t* gain, std::span<int16_t> out) const {
    const int* const black = &black_[2 * (y & 1)];
    const auto corrected = [&](size_t x, int black_level) {
        // Clamped first so that the product with the gain fits an int: at most 32768 · 65535 =
        // 2147450880.
        const int light = std::clamp(((raw[x] << up_) >> down_) - black_level, INT16_MIN, INT16_MAX);
        const int shaded = std::clamp((light * gain[x]) >> 10, -saturating_, saturating_);
        return int16_t(std::clamp((shaded * scale_) >> 10, INT16_MIN, white));
    };
    for (size_t pair = 0; pair < out.size() / 2; ++pair) {
        const int16_t left = corrected(2 * pair, black[0]), right = corrected(2 * pair + 1, black[1]);
        out[2 * pair] = left;
        out[2 * pair + 1] = right;
    }
}

void calcLuminary(In16 raw, OutS16 linear, Out8 gray, OutSites four, In16 gain, const SampleCorrection& correction,
                  std::span<const uint8_t> lut) {
    parallel_bands(four.rows, [&](int from, int to) {
        std::vector<int16_t> upper(size_t(2 * four.cols)), lower(upper.size());
        const cv::v_int16x8 darkest = cv::v_setzero_s16(), brightest = cv::v_setall_s16(luminance_white);
        for (int y = from; y < to; ++y) {
            correction(2 * y, &raw(2 * y, 0), &gain(2 * y, 0), upper);
            correction(2 * y + 1, &raw(2 * y + 1, 0), &gain(2 * y + 1, 0), lower);
            const auto gather = [&](int x) { return gather_sites(&upper[2 * x], &lower[2 * x], &four(y, x)); };
            // Each step reads 16 samples of both rows and writes eight cells, so the width in
            // cells must be a multiple of 8.
            for (int x = 0; x < four.cols; x += 8) {
                const cv::v_int16x8 eight = cv::v_pack(gather(x), gather(x + 4));
                // Corrected samples can be negative. The clamp keeps the table index below from
                // wrapping, and the table needs luminance_white + 1 entries.
                cv::v_store(&linear(y, x), cv::v_min(cv::v_max(eight, darkest), brightest));
            }
            std::ranges::transform(linear.row(y), gray.row(y).begin(), [lut](int16_t v) { return lut[size_t(v)]; });
        }
    });
}

void correct_beyond(cv::Size size, const _tag_RAWImage& frame, In16 gain) {
    const SampleCorrection correction(frame);
    const In16 raw = samples(frame);
    const OutS16 out = samples(frame);
    for (int y = 0; y < raw.rows; ++y) {
        // Rows inside the height skip the first size.width columns, rows below it are done whole.
        // The width must be even, since black levels are picked by position in the span.
        const int left = y < size.height ? size.width : 0;
        const std::span<int16_t> rest = out.row(y).subspan(size_t(left));
        correction(y, raw.row(y).data() + left, gain.row(y).data() + left, rest);
        for (int16_t& sample : rest) sample = std::max<int16_t>(sample, 0);
    }
}
