/*
 * Computes a gain for each 4 x 4 block and applies it, interpolated, to the full frame. The frame
 * is reduced to two thumbnails of the same luminance, one linear and one gamma-coded. Tone mapping
 * and, given a face mask, a curve for faces change the coded one alone; decoded and divided by the
 * linear one, it yields the gain, so the linear thumbnail must stay untouched in between.
 */
#include "dkr/tone/dynamic_range.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

#include "common/dump.h"
#include "common/fixed_point.h"
#include "common/log.h"
#include "common/preview_gamma.h"
#include "dkr/tone/tone_curve.h"
#include "mf/thumbnails.h"

namespace {
// Faces are measured in four ranges of brightness, each of which moves towards the reference.
void lift_faces(OutS16 displayed, cv::Mat& face_mask, In16 reference) {
    constexpr float limits[4] = {2.4f, 1.8f, 1.2f, 1.2f};
    double reference_sum[4] = {}, own_sum[4] = {};
    const In8 face = face_mask;
    for (int y = 0; y < reference.rows; ++y)
        for (int x = 0; x < reference.cols; ++x) {
            // Makes 8 bits of 10 and sorts them into ranges of 64: a displayed 700 becomes 175 and
            // counts in range 2. Near-white reference levels and pixels hardly in the mask are
            // left out. An own level of 0 would raise the reference sum alone.
            const int own = (displayed(y, x) >> 2) & 255;
            if (reference(y, x) > 1015 || face(y, x) < 33 || own % 64 == 0) continue;
            reference_sum[own / 64] += reference(y, x) >> 2;
            own_sum[own / 64] += own;
        }

    float ratio[4];
    for (int k = 0; k < 4; ++k) {
        ratio[k] = own_sum[k] > 0 ? float(reference_sum[k] / own_sum[k]) : 1;
        log_at(2, "face_gamma_block_data[%d]: %f", k, ratio[k]);
        // The lower limit keeps faces from being darkened, and a range without samples has a ratio
        // of 1 already. A ratio of 2 in range 1 is cut to 1.8.
        ratio[k] = std::clamp(ratio[k], 1.0f, limits[k]);
        log_at(2, "face_gamma_block_data_clamp[%d]: %f", k, ratio[k]);
    }
    const float face_gamma = *std::ranges::max_element(ratio);
    log_at(2, "face_gamma=%f", face_gamma);
    if (!(face_gamma > 1.0001f)) return;

    ToneCurve curve = tone_curve_init(1023);
    // Puts a point in the middle of each range, in 10-bit levels: a ratio of 1.5 in range 1 takes
    // 384 to 576.
    for (int k = 0; k < 4; ++k) {
        const int x = 128 + 256 * k, y = int(ratio[k] * float(x));
        log_at(2, "gray_spline_x %d,gray_spline_y %d", x, y);
        tone_curve_add_point(curve, x, y);
    }
    cv::boxFilter(face_mask, face_mask, -1, {5, 5});
    apply_face_curve(displayed, face_mask, tone_curve_build_table(curve));
}
}

void apply_face_curve(OutS16 displayed, In8 face_mask, const std::vector<uint16_t>& curve, bool strong) {
    parallel_rows(displayed.rows, [&](int y) {
        for (int x = 0; x < displayed.cols; ++x) {
            // Levels index the table, and when strong its output does too, so both must lie within
            // it. On a full face w is 191 unless strong, and a 400 that the curve takes to 600
            // becomes (191 * 600 + 64 * 400) >> 8 = 547.
            const int from = strong ? curve[size_t(displayed(y, x))] : displayed(y, x);
            const int w = (face_mask(y, x) + (strong ? 255 : 128)) >> 1;
            displayed(y, x) = int16_t((w * curve[size_t(from)] + (255 - w) * from) >> 8);
        }
    });
}

void raw_dro_downsample(const cv::Mat& image, cv::Mat& displayed, cv::Mat& linear, _tag_NOR_BAYER_PATITEMN bayer,
                        int shift) {
    const int width = image.cols, height = image.rows, thumb_w = displayed.cols, thumb_h = displayed.rows;
    INVARIANT(width >= 4 * thumb_w && height >= 4 * thumb_h);
    const OutS16 shown = displayed, light = linear;
    each_block<Green::halved_pairs>(In16(image), displayed.size(), bayer, [&](int y, int x, const BlockSums& sums) {
        const int32_t level = sums.luminance(shift);
        light(y, x) = int16_t(level);
        shown(y, x) = int16_t(preview_gamma_lut[size_t(level >> 2)] >> 4);
    });
}

int raw_dro_ltm(MemMgrHandle manager, cv::Mat& displayed, ToneMapping parameters) {
    return guarded([&] {
        cv::Mat even;   // as tone mapping needs it: an odd last row or column comes twice
        cv::copyMakeBorder(displayed, even, 0, displayed.rows % 2, 0, displayed.cols % 2, cv::BORDER_REPLICATE);
        const int status = ltm_process(manager, even, parameters);
        // Copied back only on success, so a failed tone mapping leaves displayed as it came and
        // raw_dro_withref can go on with it.
        if (status == ok) even({{}, displayed.size()}).copyTo(displayed);
        return status;
    });
}

void raw_dro_withref(cv::Mat& image, _tag_NOR_BAYER_PATITEMN bayer, int bits, ToneMapping parameters,
                     cv::Mat& face_mask, const cv::Mat& reference, cv::Mat room) {
    const bool faces = !face_mask.empty();
    cv::Mat linear(image.rows / 4, image.cols / 4, CV_16SC1);
    cv::Mat displayed(linear.size(), CV_16SC1), gain(linear.size(), CV_16SC1);
    // With faces the levels aren't doubled, as lift_faces compares them with the reference.
    // Doubling applies to both thumbnails and so isn't a gain by itself.
    raw_dro_downsample(image, displayed, linear, bayer, faces ? bits - 7 : bits - 8);
    save_mat_dump_scaled(linear, 0.25f, "%s/dro_thumb4_linear_gray.jpg", dump_prefix);
    save_mat_dump_scaled(displayed, 0.25f, "%s/dro_thumb4_gamma_gray.jpg", dump_prefix);
    tell("shadows aren't lifted", raw_dro_ltm(nullptr, displayed, parameters));
    save_mat_dump_scaled(displayed, 0.25f, "%s/dro_thumb4_gamma_gray_dro.jpg", dump_prefix);
    if (faces) {
        lift_faces(displayed, face_mask, reference);
        save_mat_dump_scaled(displayed, 0.25f, "%s/dro_thumb4_gamma_gray_2_gamma.jpg", dump_prefix);
    }

    const InS16 light = linear, shown = displayed;
    const OutS16 small_gain = gain;   // Q7
    // 128 stands for 1: a shown level that decodes to 800 over a linear 400 gives 256, twofold.
    // The lower limit is why nothing gets darker; the upper one allows 32-fold.
    parallel_rows(light.rows, [&](int y) {
        for (int x = 0; x < light.cols; ++x)
            small_gain(y, x) =
                int16_t(std::clamp(quotient(preview_degamma_lut[size_t(shown(y, x))] * 128, light(y, x)), 128, 4096));
    });
    cv::resize(gain, room, image.size());
    save_mat_dump_scaled(room, 1, "%s/dro_thumb4_hdr_scale_up.jpg", dump_prefix);

    const In16 full_gain = room;
    const Out16 samples = image;
    // Adding 64 rounds: 1001 with a gain of 192 becomes 1502. The limit keeps results positive
    // where samples are read as signed 16-bit.
    parallel_rows(samples.rows, [&](int y) {
        for (int x = 0; x < samples.cols; ++x)
            samples(y, x) = uint16_t(std::min((uint32_t(full_gain(y, x)) * samples(y, x) + 64) >> 7, 32767u));
    });
}

void raw_dro(cv::Mat& image, _tag_NOR_BAYER_PATITEMN bayer, int bits, ToneMapping parameters, cv::Mat room) {
    // The empty mask also keeps the empty reference from being read.
    cv::Mat no_faces;
    raw_dro_withref(image, bayer, bits, parameters, no_faces, {}, std::move(room));
}
