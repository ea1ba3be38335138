/*
 * Holds steps around a fusion: a threshold derived from the gain, tone mapping of the fused frame,
 * and raw dumps.
 */
#include "dkr/fusion/shared_steps.h"

#include <algorithm>

#include "common/dump.h"
#include "dkr/tone/dynamic_range.h"

float wavelet_threshold(float total_gain, float base) {
    // With a base of 15, a gain of 10 gives (15 + 15) / 15 = 2, and from 30 upwards the cap of 4
    // holds.
    return std::clamp((1.5f * total_gain + base) / 15, 0.5f, 4.0f);
}

void map_tones(Stages& stage, RAW_HDR& hdr, const effect_param& effect, const cv::Mat& reference_thumbnail) {
    stage("raw_dro", [&] {
        const ToneMapping tone = {.length = effect.tone_length, .contrast = effect.tone_contrast};
        const auto bayer = _tag_NOR_BAYER_PATITEMN(hdr.bayer);
        // Leaves only the lambda: fusion_out stays as it is, and the dump below is still written.
        if (tone.length == 0) return;
        const cv::Mat room = hdr.plane(CV_16SC1);
        if (reference_thumbnail.empty()) raw_dro(hdr.fusion_out, bayer, hdr.bit_depth, tone, room);
        else raw_dro_withref(hdr.fusion_out, bayer, hdr.bit_depth, tone, hdr.portrait_mask, reference_thumbnail, room);
    });
    SaveData(hdr.fusion_out.data, hdr.width * hdr.height * 2, "%s/fusion_out2_dro_len%d_cont%d.raw", dump_prefix,
             effect.tone_length, effect.tone_contrast);
}

void dump_frame(const cv::Mat& raw, const char* name, int number) {
    SaveData(raw.data, int32_t(raw.total() * raw.elemSize()), name, dump_prefix, number);
}
