/*
 * Turns the lens shading grid into one gain per pixel, at the strength asked for, and applies
 * these planes to the raw frame in place.
 */
#include "dkr/correct_image.h"

#include "common/buffer.h"
#include "dkr/camera_mode.h"
#include "mf/lens_shading.h"

void correct_raw_image(const _tag_RAWImage& raw, _tag_NOR_LenshadingTable& lsc, float strength) {
    static constexpr float neutral[] = {1, 1, 1};
    const Buffer<uint16_t> gains(nullptr, size_t(raw.width) * size_t(raw.height));
    const GainPlanes shading = gain_planes(gains.data(), {raw.width, raw.height});
    lsc_rescale(lsc, shading, raw.bayer, neutral, strength);
    apply_lsc_digitalgain(raw, shading);
}

float shading_strength(int mode, float isp_gain) {
    if (!camera_mode(mode).fades_shading || isp_gain < 1.2f) return 1;
    // The line meets both ends: 1 at a gain of 1.2 and 0.4 at 2.5.
    return isp_gain < 2.5f ? 1.5538462f - 0.46153849f * isp_gain : 0.4f;
}
