/*
 * Makes four half-size exposures from one Bayer frame, blends them, and divides the blend, taken
 * back to linear light, by the linear luminance to get a gain for each cell. That gain is
 * smoothed, enlarged to the frame's size and multiplied into the samples. Most images in between
 * live in the caller's two buffers, and the first buffer is used twice, so the order of the steps
 * matters. An accumulated frame takes the same path as a plain one, with other tables, shifts and
 * product types.
 */
#include "dkr/fusion/single_bayer_hdr.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "common/bit_depth.h"
#include "common/dump.h"
#include "common/preview_gamma.h"
#include "dkr/camera_mode.h"
#include "dkr/fusion/fusion_weights.h"
#include "dkr/fusion/laplacian_blending.h"
#include "dkr/fusion/luminance.h"
#include "dkr/fusion/raw_hdr_fusion.h"
#include "dkr/stage.h"

namespace {
constexpr int gain_bits = 7, least_gain = 1 << gain_bits, most_gain = 96 << gain_bits;
constexpr int wide_luminance_bits = 16, result_bits = 14;   // with an accumulated frame
constexpr int preview_bits = 10;                            // that the preview's tables take
constexpr float display_gamma = 2.2f;

// One of the four images of half its width and height that fit into a buffer. It doesn't know of the buffer: OpenCV's
// filters would look beyond its edges.
cv::Mat quarter(const cv::Mat& buffer, int number) {
    // Counts samples from the buffer's start without a row stride, which is why Single_Bayer_HDR
    // insists on continuous buffers of 2-byte samples.
    const cv::Size size = buffer.size() / 2;
    return {size, CV_16SC1, reinterpret_cast<int16_t*>(buffer.data) + ptrdiff_t(number) * size.area()};
}

// One image for each exposure. The buffer's last quarter stays free.
std::vector<cv::Mat> four_images(const cv::Mat& buffer) {
    // The fourth image gets memory of its own because luminance or gain goes into that last
    // quarter.
    return {quarter(buffer, 0), quarter(buffer, 1), quarter(buffer, 2), cv::Mat(buffer.size() / 2, CV_16SC1)};
}

// The gain, Q7, that takes a linear luminance of so many bits to the fused one. The table gives 12 bits.
void LinearRawScale(In16 luminance, int bits, In16 fused, std::span<const uint16_t> degamma_table, Out16 gain) {
    // Brings the 12-bit table value to the luminance's scale and adds 7 bits for Q7. With 16 bits
    // the shift is 11: a wanted 2048 becomes 4194304, and over a luminance of 8192 that is 512, a
    // gain of 4.
    const int shift = bits - exposure_bits + gain_bits;
    parallel_rows(gain.rows, [&](int y) {
        for (int x = 0; x < gain.cols; ++x) {
            const int wanted = degamma_table[fused(y, x)] << shift;
            // The lower limit of 128 is a gain of 1, so no cell is darkened. The upper one, 12288,
            // still fits the signed 16-bit image that holds the gain.
            gain(y, x) = uint16_t(std::clamp(quotient<int>(wanted, luminance(y, x)), least_gain, most_gain));
        }
    });
}

// Product has room for a sample times the largest gain.
template <class Product, int bits, int out_bits, class Sample>
void LinearRawTonemap(View<const Sample> frame, In16 gain, Out16 out) {
    constexpr Product white = (1 << out_bits) - 1;
    parallel_rows(out.rows, [&](int y) {
        std::ranges::transform(frame.row(y), gain.row(y), out.row(y).begin(), [&](Product sample, Product by) {
            // From 20 bits to 14 the shift is 13: a sample of 65536 times a gain of 512 gives
            // 4096. A full 20-bit sample times 12288 exceeds 32 bits, hence int64_t there, while
            // 15 bits come to about 403 million at most.
            return uint16_t(std::clamp<Product>((sample * by) >> (gain_bits + bits - out_bits), 0, white));
        });
    });
}
}

void Single_Bayer_HDR(const cv::Mat& accumulated, const cv::Mat& frame, const std::vector<cv::Mat>& buffer_raws,
                      const cv::Mat& guard_mask, const cv::Mat& portrait, _tag_NOR_BAYER_PATITEMN pattern,
                      const effect_param& effect, Brightening stops) {
    Stages stage("Single_Bayer_HDR -||||");
    const int bufferNum = int(buffer_raws.size()), height = frame.rows, width = frame.cols;
    INVARIANT(bufferNum >= 2);
    for (size_t i = 0; i < 2; ++i) {
        INVARIANT(!buffer_raws[i].empty());
        INVARIANT(buffer_raws[i].rows == height && buffer_raws[i].cols == width);
        INVARIANT(buffer_raws[i].isContinuous() && buffer_raws[i].elemSize() == 2);
    }
    const std::vector<cv::Mat> exposures = four_images(buffer_raws[0]), weights = four_images(buffer_raws[1]);
    const cv::Mat luminance = quarter(buffer_raws[0], 3), gain = quarter(buffer_raws[1], 3);
    const bool from_accumulated = !accumulated.empty();

    log_at(2, "calc_gamma_degammaTable begin");
    const std::vector<uint16_t> gamma_table = calc_gammaTable(exposure_bits, display_gamma);
    const std::vector<uint16_t> degamma_table = calc_degammaTable(exposure_bits, 1 / display_gamma);
    log_at(2, "calc_gamma_degammaTable end");

    if (from_accumulated)
        raw_hdrframes_down2_4_int32(accumulated, exposures, luminance, pattern, stops, gamma_table, accumulated_bits);
    else
        raw_hdrframes_down2_4(frame, exposures, luminance, pattern, stops, preview_gamma_lut);
    stage.step("raw_hdrframes_down2");
    calc_weight_mask(exposures, weights, exposure_bits);
    stage.step("calc_weight_mask");
    for (int k = 0; k < 4; ++k) {
        save_mat_dump(exposures[size_t(k)], "%s/SHDR_grays_%d.jpg", dump_prefix, k);
        save_mat_dump(weights[size_t(k)], "%s/SHDR_weight_%d.jpg", dump_prefix, k);
    }
    save_mat_dump(luminance, "%s/SHDR_linear_gray.jpg", dump_prefix);

    cv::Mat fused;
    Laplacianblending(exposures, weights, fused, portrait, exposure_bits, effect);
    stage.step("Laplacianblending");
    save_mat_dump(fused, "%s/SHDR_fusion_g.jpg", dump_prefix);
    stage.step("tonemap_clamp_scale");
    if (camera_mode(GlobalCameraMode).twenty_bits)
        stage("ResultYFix", [&] { ResultYFix(fused, exposures, exposure_bits, guard_mask); });

    if (from_accumulated) {
        LinearRawScale(luminance, wide_luminance_bits, fused, degamma_table, gain);
    } else {
        // ResultYFix compares fused with the 12-bit exposures, so the reduction to the 10 bits
        // that index preview_degamma_lut comes after it.
        convert_bits(fused, fused, exposure_bits, preview_bits);
        LinearRawScale(luminance, linear_bits, fused, preview_degamma_lut, gain);
    }
    stage.step("LinearRawScale");
    save_mat_dump(gain, "%s/SHDR_exposure1.jpg", dump_prefix);
    cv::boxFilter(gain, gain, -1, {3, 3});
    save_mat_dump(gain, "%s/SHDR_exposure2_blur.jpg", dump_prefix);
    // The first three exposures and the luminance are overwritten from here on, so ResultYFix and
    // LinearRawScale must be done. The small gain lies in the second buffer, so the resize doesn't
    // write over what it reads.
    const cv::Mat large_gain = retyped(buffer_raws[0], CV_16SC1);   // in the place of exposures and luminance
    cv::resize(gain, large_gain, large_gain.size());
    save_mat_dump(large_gain, "%s/SHDR_exposure3_resize.jpg", dump_prefix);

    if (from_accumulated)
        LinearRawTonemap<int64_t, accumulated_bits, result_bits>(View<const int32_t>(accumulated), large_gain, frame);
    else
        LinearRawTonemap<int32_t, linear_bits, linear_bits>(In16(frame), large_gain, frame);
    stage.step("LinearRawTonemap");
}
