// Small images of a Bayer frame, made from whole cells: a quarter of the size in colour or as luminance, half the
// size in green.
//
//     cv::Mat3b preview(raw.rows / 4, raw.cols / 4), plain(preview.size());
//     const float neutral[] = {1, 1, 1};
//     spit_raw_bgr_down4(raw, preview, plain, neutral, QBP_RGGB, 1.0f, 0, 14, false);
#pragma once
#include <algorithm>

#include <opencv2/core.hpp>

#include "common/bayer.h"
#include "common/parallel.h"
#include "common/records.h"
#include "common/view.h"

// Two 8-bit B, G, R previews for a display, the first with the digital gain. Gains are R, G, B.
void spit_raw_bgr_down4(const cv::Mat& src, cv::Mat& dst, cv::Mat& dst_plain, const float* gains,
                        _tag_NOR_BAYER_PATITEMN pattern, float digital_gain, int black, int depth, bool use_matrix);

// 8-bit green at half the size; down_ratio is 2 or 4, and changes nothing.
void RAWImage_G_downsample(const _tag_RAWImage& raw, cv::Mat& gray, int down_ratio);

// 10-bit luminance for a display, as the dynamic-range optimisation takes it. Returns 0.
int raw_downsample_fix_for_dro(const cv::Mat& src, cv::Mat& thumb, _tag_NOR_BAYER_PATITEMN pattern, int bits);

namespace pmx {
// The largest of B, G and R.
void cvtColorBGR2Max(const cv::Mat& src, cv::Mat& dst);
}

// The loop under them: sums of each colour over a block of 4 x 4 samples.
struct BlockSums {
    int32_t r, g, b;

    // As the dynamic-range optimisation sees it, 12 bits: it leans towards the brightest colour. Takes halved pairs.
    int32_t luminance(int shift) const { return std::clamp((r + g + b + 5 * std::max({r, g, b})) >> shift, 0, 4095); }
};
enum class Green { sum, halved_pairs };   // all eight samples, or (Gr + Gb) >> 1 of each cell

// Calls each(y, x, sums) for every block, rows in parallel. Samples are read as signed or unsigned, as the view says.
template <Green green, class Sample, class Each>
void each_block(View<const Sample> raw, cv::Size blocks, _tag_NOR_BAYER_PATITEMN pattern, Each&& each) {
    ptrdiff_t place[4];   // of each channel in its cell
    for (const Channel c : {channel_r, channel_gr, channel_gb, channel_b}) {
        const int site = site_of(pattern, c);
        place[c] = row_of(site) * raw.pitch + column_of(site);
    }
    parallel_rows(blocks.height, [&](int y) {
        for (int x = 0; x < blocks.width; ++x) {
            BlockSums sums = {};
            for (int cell = 0; cell < 4; ++cell) {
                const Sample* const corner = &raw(4 * y + 2 * (cell >> 1), 4 * x + 2 * (cell & 1));
                const int32_t greens = corner[place[channel_gr]] + corner[place[channel_gb]];
                sums.r += corner[place[channel_r]];
                sums.g += green == Green::sum ? greens : greens >> 1;
                sums.b += corner[place[channel_b]];
            }
            each(y, x, sums);
        }
    });
}
