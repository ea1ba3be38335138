/*
 * Blends four exposures in luminance and in ratio with one set of weights, then joins both into a
 * Bayer frame. The weights are computed first, in the memory of the input frames, since the ratio
 * sum and the Laplacian blend both take them. ResultYFix then holds the blended luminance against
 * its sources, and only after that is it joined with the fused ratio, in place.
 */
#include "dkr/fusion/raw_hdr_fusion.h"

#include <algorithm>

#include "common/dump.h"
#include "common/gaussian_weights.h"
#include "common/log.h"
#include "common/parallel.h"
#include "dkr/camera_mode.h"
#include "dkr/fusion/fusion_weights.h"
#include "dkr/fusion/laplacian_blending.h"
#include "dkr/fusion/luminance.h"
#include "dkr/stage.h"

void ResultYFix(Out16 result, const std::vector<cv::Mat>& luminance, int bits, In8 guard_mask) {
    constexpr float strength = 1.5f;
    const std::array<float, 256> not_bright = gaussian_weights(146, Flat::below);
    const bool guard = camera_mode(GlobalCameraMode).guards_highlights();
    const In16 darkest = luminance[0], second = luminance[1], brightest = luminance[3];
    cv::Mat1b raised;   // for the dump
    if (g_loglevel >= 4) raised = cv::Mat1b::zeros(result.size());

    parallel_rows(result.rows, [&](int y) {
        for (int x = 0; x < result.cols; ++x) {
            // The table has 256 entries and is indexed by the top 8 bits, so luminance must fit
            // into bits: with 14, 16383 >> 6 is 255.
            const float t = not_bright[size_t(second(y, x) >> (bits - 8))];
            int r = result(y, x);
            if (darkest(y, x) > r) {
                const int w = int(t * 255);
                r = ((255 - w) * darkest(y, x) + w * r + 128) >> 8;
                if (!raised.empty()) raised(y, x) = 255;
            }
            r = std::min<int>(r, brightest(y, x));
            if (guard) {
                // The division limits the share of the second exposure: a mask of 255 with t at 0
                // gives 170 of 255.
                const int w = int((1 - t) * float(guard_mask(y, x)) / strength);
                r = ((255 - w) * r + w * second(y, x) + 128) >> 8;
            }
            result(y, x) = uint16_t(r);
        }
    });
    save_mat_dump(raised, "%s/ResultYFixMask.jpg", dump_prefix);
}

void RawHDRFusion(const std::vector<cv::Mat>& frames, const std::vector<cv::Mat>& luminance,
                  std::vector<cv::Mat>& ratio, const cv::Mat& not_first, cv::Mat& not_second, const cv::Mat& portrait,
                  cv::Mat& out, const std::vector<uint16_t>& degamma_table, const effect_param& effect) {
    Stages stage("RawHDRFusion -||||");
    const int count = int(luminance.size());
    // Copies of cv::Mat share their pixels, so writing the weights overwrites the frames.
    const std::vector<cv::Mat> weights(frames.begin(), frames.begin() + count);
    for (int i = 0; i < count; ++i)
        save_mat_dump(luminance[size_t(i)], "%s/fusion_weight_frame_%d.jpg", dump_prefix, i);

    stage("calc_weight_mask", [&] { calc_weight_mask(luminance, portrait, weights, not_first, not_second, 14); });
    not_second.release();
    for (int i = 0; i < count; ++i) save_mat_dump(weights[size_t(i)], "%s/fusion_weight_mask_%d.jpg", dump_prefix, i);
    calc_mul_image16s(ratio, weights, ratio[0], 14);
    // The blend takes over the other ratio images, so they must be summed into ratio[0] before
    // this. The resize leaves the caller only that one.
    std::vector<cv::Mat> spare(ratio.begin() + 1, ratio.end());
    ratio.resize(1);

    stage("Laplacianblending",
          [&] { Laplacianblending(luminance, weights, out, portrait, 14, effect, std::move(spare)); });
    save_mat_dump(out, "%s/fusion_g_lpblend.jpg", dump_prefix);
    stage("ResultYFix", [&] { ResultYFix(out, luminance, 14, not_first); });
    save_mat_dump(out, "%s/fusion_g_protect.jpg", dump_prefix);
    save_mat_dump(ratio[0], "%s/gray_ratio[0].jpg", dump_prefix);
    stage("YRatioCvtBayer", [&] { YRatioCvtBayer(out, ratio[0], out, degamma_table); });
}
