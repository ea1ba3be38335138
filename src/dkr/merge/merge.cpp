/*
 * Picks a merge module, runs it, and holds the sample steps that modules share. The gain is
 * lowered ahead of the merge, and the factor taken off is returned for the caller to apply to the
 * result. Modules 0 and 1 leave their result in the output's plane, from where finish_merge
 * corrects it and copies it back into frame 0.
 */
#include "dkr/merge/merge.h"

#include "common/log.h"
#include "dkr/camera_mode.h"
#include "dkr/merge/mfdenoise.h"
#include "dkr/merge/run_brivex.h"
#include "dkr/merge/run_raw_mf.h"

int chooseMFModule(int faces, int camera_mode_number, float total_gain, float isp_gain) {
    const CameraMode& mode = camera_mode(camera_mode_number);
    return mode.module_1 || (faces && total_gain < mode.module_1_total_gain && isp_gain < mode.module_1_isp_gain);
}

float refine_digital_gain(_tag_RAWImage& frame) {
    const float most = camera_mode(GlobalCameraMode).merge_gain;
    const float isp_gain = frame.ispGain, gain = frame.sensorGain * isp_gain;
    if (!(gain > most)) return 1;
    // The sensor gain stays, so the ISP gain takes the whole cut: with 8 × 4 and a limit of 16 it
    // falls from 4 to 2, and 2 is returned.
    frame.ispGain = isp_gain * (most / gain);
    const float missing = isp_gain / frame.ispGain;
    log_at(2, "Origin MFArray[0].digital_gain = %f", double(isp_gain));
    log_at(2, "Refine MFArray[0].digital_gain = %f", double(frame.ispGain));
    log_at(2, "Refine Ex MFArray[0].digital_gain = %f", double(missing));
    return missing;
}

int RAWMFDenoise(std::vector<_tag_RAWImage>& MFArray, const GainPlanes& shading, TenebraInitParam& setup,
                 const effect_param& effect, KVIMOFFSCREEN& output, int module) {
    const auto run = [](const char* name, auto&& merge) {
        log_at(2, "%s begin", name);
        const int status = merge();
        log_at(2, "%s end and return %d", name, status);
        return status;
    };
    switch (module) {
    case 0: return run("mfdenoise", [&] { return mfdenoise(MFArray, shading, setup, effect, output); });
    case 1: return run("run_brivex", [&] { return run_brivex(MFArray, shading, true, setup, output); });
    case 3:
        return run("run_raw_mf", [&] {
            return guarded([&] { return run_raw_mf(MFArray, setup.lsc, gain_mosaic(shading), setup, output); });
        });
    default: return ok;
    }
}

_tag_RAWImage in_output(_tag_RAWImage frame, const KVIMOFFSCREEN& output) {
    // The frame came by value, so the caller's own record still points at its samples.
    frame.data = reinterpret_cast<uint16_t*>(output.pu8Plane[0]);
    return frame;
}

void copy_brightened(const _tag_RAWImage& from, const _tag_RAWImage& to, float gain) {
    const int32_t gain_q10 = to_int(gain * 1024 + 0.5f);
    const int64_t black = from.blackLevel[0], white = (1 << from.bitDepth) - 1;
    const In16 in = samples(from);
    const Out16 out = samples(to);
    parallel_rows(in.rows, [&](int y) {
        std::ranges::transform(in.row(y), out.row(y).begin(), [&](uint16_t v) {
            // Samples under black give a negative difference, which the signed 64-bit arithmetic
            // keeps, and the result stops at 0. Black 64, sample 164 and gain 2 give 264.
            return uint16_t(std::clamp(black + (((v - black) * gain_q10 + 512) >> 10), int64_t{0}, white));
        });
    });
}

void narrow_to_inside(__tag_rect& crop, const __tag_rect& valid) {
    constexpr int border = 4;   // px
    narrow(crop, {valid.left + border, valid.top + border, valid.right - border, valid.bottom - border});
}

void finish_merge(_tag_RAWImage& frame, const GainPlanes& shading, const KVIMOFFSCREEN& output) {
    // Set before in_output copies the record, so that merged carries a gain of 1 as well.
    frame.ispGain = 1;
    const _tag_RAWImage merged = in_output(frame, output);
    apply_lsc_digitalgain(merged, shading);
    copy_samples(merged, frame);
}
