/*
 * Turns the brightness of four exposures into four weights per pixel, written into the caller's
 * images. Both variants go through weigh, which looks up one curve per exposure, lets a callback
 * alter the four values and only then makes them add up; what the callback takes from one exposure
 * therefore passes to the others in proportion. The longer variant uses it for the two masks and
 * the portrait, and may blur the finished weights.
 */
#include "dkr/fusion/fusion_weights.h"

#include <opencv2/imgproc.hpp>

#include "common/dump.h"
#include "common/gaussian_weights.h"
#include "common/parallel.h"
#include "dkr/camera_mode.h"

namespace {
// adjust(y, x, w) may change the four weights of a pixel before they are made to add up.
template <class Adjust>
void weigh(const std::vector<cv::Mat>& grays, const std::vector<cv::Mat>& weight_mask, int bits, int shift,
           Adjust&& adjust) {
    const size_t fusion_num = grays.size();
    INVARIANT(weight_mask.size() == 4);
    INVARIANT(fusion_num == 4);
    const std::array<float, 256> bells[4] = {
        gaussian_weights(168 + shift, Flat::above),
        gaussian_weights(158 + shift, Flat::nowhere),
        gaussian_weights(148 + shift, Flat::nowhere),
        gaussian_weights(128 + shift, Flat::below),
    };

    const float most = float((1 << bits) - 1);
    parallel_rows(grays[0].rows, [&](int y) {
        const uint16_t* gray[4];
        uint16_t* weight[4];
        for (size_t k = 0; k < 4; ++k) {
            gray[k] = grays[k].ptr<uint16_t>(y);
            weight[k] = &Out16(weight_mask[k])(y, 0);
        }
        for (int x = 0; x < grays[0].cols; ++x) {
            float w[4];
            // Codes must stay below 2^bits, or the index leaves the 256 entries.
            for (size_t k = 0; k < 4; ++k) w[k] = bells[k][size_t(gray[k][x] >> (bits - 8))];
            adjust(y, x, w);
            const float sum = w[0] + w[1] + w[2] + w[3];
            // Truncation keeps the sum within most: 0.5, 0.25 and 0.25 at 14 bits become 8191 +
            // 4095 + 4095 = 16381. Where hardly anything counts, the third exposure takes the
            // whole weight, which avoids dividing by almost nothing.
            for (size_t k = 0; k < 4; ++k)
                weight[k][x] = uint16_t((sum > 0.0001f ? w[k] / sum : float(k == 2)) * most);
        }
    });
}
}

void calc_weight_mask(const std::vector<cv::Mat>& grays, const std::vector<cv::Mat>& weight_mask, int bits) {
    weigh(grays, weight_mask, bits, camera_mode(GlobalCameraMode).linear_weight_shift, [](int, int, float*) {});
}

void calc_weight_mask(const std::vector<cv::Mat>& grays, const cv::Mat& portrait,
                      const std::vector<cv::Mat>& weight_mask, In8 not_first, In8 not_second, int bits) {
    const CameraMode& mode = camera_mode(GlobalCameraMode);
    const bool weighs_portrait = mode.weighs_portrait && !portrait.empty();
    const std::array<float, 256> not_bright = gaussian_weights(196, Flat::below);
    cv::Mat person;
    if (weighs_portrait) cv::resize(portrait, person, not_first.size(), 0, 0, cv::INTER_AREA);

    weigh(grays, weight_mask, bits, mode.shifts_weights() ? mode.weight_shift : 0, [&](int y, int x, float* w) {
        if (not_first(y, x)) w[0] = w[0] * float(255 - not_first(y, x)) / 255;
        if (not_second(y, x)) w[1] = w[1] * float(255 - not_second(y, x)) / 255;
        if (!weighs_portrait) return;
        const size_t level = size_t(grays[2].at<uint16_t>(y, x) >> (bits - 8));
        const float elsewhere = 1 - not_bright[level] * person.at<uint8_t>(y, x) / 255;
        w[0] *= elsewhere;
        w[1] *= elsewhere;
        // Pulls the third exposure towards 1 while the other three fall towards 0: with elsewhere
        // at 0.25, a weight of 0.4 becomes 0.85.
        w[2] = (w[2] - 1) * elsewhere + 1;
        w[3] *= elsewhere;
    });

    if (!mode.weight_blur) return;
    for (size_t k = 0; k < 4; ++k)
        save_mat_dump(weight_mask[k], "%s/fusion_weight_mask_ori_%d.jpg", dump_prefix, int(k));
    parallel_rows(4, [&](int k) {
        // The copied header shares its pixels, and size and type stay the same, so the blur lands
        // in the caller's image.
        cv::Mat weight = weight_mask[size_t(k)];
        cv::boxFilter(weight, weight, -1, {mode.weight_blur, mode.weight_blur});
    });
}
