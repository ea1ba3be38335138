/*
 * Brings one level of a fused pyramid into range and adjusts it in place. A scan of the untouched
 * level yields one darkening factor for all of it; pixels take that factor by a weight from their
 * brightness, less so on people. The look table applies at look_level alone, and beyond look_level
 * + 3 faces are mixed with the two brightest exposures. No corrected pixel depends on a neighbour,
 * so rows can run in parallel.
 */
#include "dkr/fusion/fusion_tone.h"

#include <algorithm>
#include <cmath>

#include "common/fixed_point.h"
#include "common/gaussian_weights.h"
#include "common/log.h"
#include "common/parallel.h"
#include "dkr/camera_mode.h"

namespace {
// The factor for bright areas: below 1 by how much of the image is cut off at either end.
float room_factor(InS16 image, int most, const effect_param& effect) {
    const float bright = 0.9f * float(most);
    int negative = 0, count = 0;
    float over = 0;
    for (int y = 0; y < image.rows; ++y)
        for (const int16_t level : image.row(y)) {
            negative += level < 0;
            if (float(level) > bright) {
                over += float(level) - bright;
                ++count;
            }
        }
    double ll = double(negative) / (image.rows * image.cols);
    // The 0.01 keeps an image without bright pixels from dividing zero by zero.
    double oo = over / (most * 1.33 * count + 0.01);
    // Tuning shifts each share after its cap of 0.05, and the floor of 0 keeps a negative base out
    // of pow. With neutral tuning and both at the cap, the factor is 1 - 0.091 - 0.067 = 0.84.
    ll = std::max(std::min(ll, 0.05) + effect.curve_shadow * 0.001, 0.0);
    oo = std::max(std::min(oo, 0.05) - effect.curve_highlight * 0.001, 0.0);
    log_at(2, "ll=%f,oo=%f", ll, oo);
    return float(1 - std::pow(ll, 0.8) - std::pow(oo, 0.9));
}
}

void axb_adjustFusion_face(OutS16 fused, In8 portrait, const std::vector<std::vector<cv::Mat>>& images, int level,
                           int bits, const effect_param& effect, const std::vector<uint16_t>& look) {
    const size_t FaceRefFrame = images.size();
    INVARIANT(FaceRefFrame >= 3);
    const InS16 brightest = images[FaceRefFrame - 1][size_t(level)], second = images[FaceRefFrame - 2][size_t(level)];
    const int most = (1 << bits) - 1;

    const CameraMode& mode = camera_mode(GlobalCameraMode);
    const bool bFaceAdjust = mode.adjusts_faces();
    if (GlobalSceneMode == 10 && !bFaceAdjust) log_at(2, "GlobalSceneMode is 10 bFaceAdjust is false");
    const std::array<float, 256> highlights = gaussian_weights(196, Flat::above);
    const std::array<float, 256> shadows = gaussian_weights(mode.face_middle, Flat::below);

    // Must run before the loop below, which overwrites the out-of-range values counted here.
    float fa = room_factor(fused, most, effect);
    log_at(2, "maxlevel=%d,level=%02d,fa=%f,fb=%f", int(images[0].size()) - 2, level, fa, 0.0);
    if (portrait.data) fa = std::max(fa, 0.98f);
    const int a_q12 = std::max(to_int(fa * 4096 + 0.5), 0);   // a tuning can ask for less than nothing
    // Of the brightest exposure, for faces.
    const int share = std::clamp(effect.lPortraitBright, 0, 100) * 255 / 100;

    parallel_rows(fused.rows, [&](int y) {
        for (int x = 0; x < fused.cols; ++x) {
            const int person = portrait.data ? portrait(y, x) : 0;
            const int plain = std::clamp<int>(fused(y, x), 0, most);
            // Starts from the unclamped value, so differences above white can survive: at 14 bits
            // 18000 * 3447 >> 12 gives 15147, while plain is held at 16383.
            const int lowered = std::clamp(fused(y, x) * a_q12 >> 12, 0, most);
            int w = int(highlights[size_t(plain >> (bits - 8))] * 255);
            if (person) w = (255 - person) * w >> 8;
            int v = ((255 - w) * plain + w * lowered + 128) >> 8;
            // Finer levels inherit the look through the enlarged coarser one, so a second
            // application would double it. The blend above can't exceed most, which keeps the
            // index in range.
            if (level == look_level) v = look[size_t(v)];
            if (level > look_level + 3 && bFaceAdjust) {
                const int f = int(shadows[size_t(brightest(y, x) >> (bits - 8))] * float(person)) / mode.face_divisor;
                const int target = (share * brightest(y, x) + (255 - share) * second(y, x) + 128) >> 8;
                v = ((255 - f) * v + target * f + 128) >> 8;
            }
            fused(y, x) = int16_t(v);
        }
    });
}
