/*
 * Adds a scaled part of the difference between a noisy and a denoised frame to the denoised one,
 * in place. One function scales each sample's own difference with a gain for its site; the other
 * takes the mean difference of a 2 x 2 cell and adds it to all four samples, with a gain that the
 * mask blends. Both get their gains from gain_q10 and write nothing if known_pattern fails.
 */
#include "mf/noise_backfill.h"

#include <algorithm>
#include <cstdio>

#include <opencv2/imgproc.hpp>

#include "common/bayer.h"
#include "common/fixed_point.h"
#include "common/log.h"
#include "common/parallel.h"
#include "common/view.h"

namespace {
// Q10. Up to 64, so that its product with a sample fits into 32 bits.
int32_t gain_q10(int intensity, float white_balance) {
    // An intensity of 80 with a white balance of 2 gives a tenth, about 102.
    return std::min(to_int(float(100 - intensity) / 100 / white_balance * 1024 + 0.5f), 65535);
}

bool known_pattern(int pattern) {
    if (is_bayer_pattern(pattern)) return true;
    char message[64];
    std::snprintf(message, sizeof message, "Unknown u32PixelArrayFormat  %d\n", pattern);
    report_error("Bad argument", "noise_backfill", __FILE__, __LINE__, message);
    return false;
}

constexpr auto saturated = [](int32_t v) { return int16_t(std::clamp(v, -32768, 32767)); };
}

int backfill_raw_nosie(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised, int denoise_intensity) {
    INVARIANT(denoise_intensity >= 0 && denoise_intensity <= 100);
    // Has to come before the gains, which are looked up by the pattern.
    if (!known_pattern(noisy.bayer)) return 0;
    int32_t gain[4];   // of each site
    for (int site = 0; site < 4; ++site)
        gain[site] = gain_q10(denoise_intensity, noisy.awbGain[colour_of(channel_at(noisy.bayer, site))]);

    const InS16 from = samples(noisy);
    const OutS16 out = samples(denoised);
    parallel_rows(out.rows & ~1, [&](int y) {
        const int32_t even = gain[2 * (y & 1)], odd = gain[2 * (y & 1) + 1];
        const int16_t* const in = &from(y, 0);
        int16_t* const to = &out(y, 0);
        for (int x = 0; x < (out.cols & ~1); ++x) {
            // Limited to 16 bits so that the product with a gain of up to 65535 can't overflow.
            // With a gain of 102, a noisy 540 over a denoised 500 gives 4592 >> 10 = 4, hence 504.
            const int32_t difference = saturated(in[x] - to[x]);
            to[x] = saturated(to[x] + saturated((512 + difference * (x & 1 ? odd : even)) >> 10));
        }
    });
    return 0;
}

int backfill_Lumnoise_with_mask(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised, int depth,
                                int denoise_intensity, int portrait_intensity, const cv::Mat& portrait_mask) {
    log_at(1, "function %s in", "backfill_Lumnoise_with_mask");
    INVARIANT(denoise_intensity >= 0 && denoise_intensity <= 100);
    const int32_t background = gain_q10(denoise_intensity, noisy.awbGain[1]);
    const int32_t portrait = gain_q10(portrait_intensity, noisy.awbGain[1]);
    const InS16 from = samples(noisy);
    const OutS16 out = samples(denoised);
    cv::Mat mask = cv::Mat::zeros(1, out.cols, CV_8UC1);   // without people, one row stands for all
    if (!portrait_mask.empty()) cv::resize(portrait_mask, mask, out.size());
    // With a pitch of 0, every row reads the single row of zeros.
    const In8 weight(mask.data, out.rows, out.cols, portrait_mask.empty() ? 0 : out.cols);
    const int32_t white = (1 << depth) - 1;
    if (known_pattern(noisy.bayer))
        parallel_rows(out.rows / 2, [&](int cell_row) {
            for (int x = 0; x + 1 < out.cols; x += 2) {
                // The whole cell is summed before any of it is written, since out is both read and
                // changed. Differences that cancel within the cell give nothing back.
                int32_t difference = 0;
                for (int site = 0; site < 4; ++site) {
                    const int row = 2 * cell_row + row_of(site), column = x + column_of(site);
                    difference += from(row, column) - out(row, column);
                }
                difference = int16_t(difference / 4);
                for (int site = 0; site < 4; ++site) {
                    const int row = 2 * cell_row + row_of(site), column = x + column_of(site), m = weight(row, column);
                    // A mask of 0 takes the background gain as it is, because 255 / 256 of it
                    // would be slightly less. With gains of 205 and 512, a mask of 128 gives 357.
                    const int32_t gain = m ? ((255 - m) * background + m * portrait) >> 8 : background;
                    int16_t& sample = out(row, column);
                    // The same amount goes to all four samples unless their gains differ or the
                    // clamp cuts in: a difference of 40 at gain 357 adds 14.
                    sample = int16_t(std::clamp(sample + ((512 + gain * difference) >> 10), 0, white));
                }
            }
        });
    log_at(1, "function %s out", "backfill_Lumnoise_with_mask");
    return 0;
}
