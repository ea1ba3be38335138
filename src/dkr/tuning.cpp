/*
 * Settles the look of a result in two stages. select_tuning fills the tuning from the caller's
 * block or from a table by gain. config_sn_param then replaces a tuning without use_outer_param by
 * one from tune_by_mode, and derives the effect from it together with noise and colour settings.
 * The order matters, as the second stage reads the mark that the first one sets.
 */
#include "dkr/tuning.h"

#include <algorithm>

#include "common/check.h"
#include "common/fixed_point.h"
#include "common/log.h"
#include "dkr/camera_mode.h"

namespace {
struct TuningByGain {
    float limit;   // the entry serves gains below it
    int bright_ness, tone_length, ai_intensity, ai_portrait_intensity;
};
// Limits must ascend, because the first one above the gain wins: 1600 itself already takes the
// second entry.
constexpr TuningByGain tunings[] = {
    {1600, 0, 9, 80, 55},
    {3200, 0, 3, 85, 58},
    {4800, 5, 3, 85, 60},
    {6400, 10, 1, 90, 65},
    {9000, 10, 1, 95, 80},
    {12800, 10, 1, 100, 90},
    {16500, 10, 1, 100, 90},
    {4294967295.0f, 0, 1, 100, 95},
};

// Where neither the caller nor the table above has a tuning.
void tune_by_mode(VrlTuningParam& tuning, const CameraMode& mode, float gain) {
    // Intensity climbs by a third of the gain and stops at 95: gain 30 gives 90, and 45 reaches
    // the cap.
    const int intensity = std::min(to_int(gain / 3 + 80), 95);
    tuning = {};
    tuning.tone_length = std::max(10 - to_int(2 * gain / 5), 1);
    tuning.ai_intensity = tuning.ai_portrait_intensity = intensity;
    tuning.sharpness = std::max(80 - to_int(gain / 2), 0);
    tuning.fEVBase = 100;
    // Comes last so that what the mode sets is not overwritten by the defaults above.
    if (mode.look) mode.look(tuning, gain);
}

float colour_shift(const ColourShift& shift, const TenebraState& state, const TenebraInitParam& setup, float gain,
                   bool shaded) {
    // A shift belongs to one model, and one marked on_hta also needs use_hta at 1 or more.
    if (state.ai_model_index_cur != shift.ai_model || (shift.on_hta && setup.use_hta < 1)) return 0;
    // Both limits are exclusive: a gain of 200 still takes the dim value, and 128 gets none.
    if (gain > 200) return shaded ? shift.dark_shaded : shift.dark;
    if (gain > 128) return shaded ? shift.dim_shaded : shift.dim;
    return 0;
}

int saturation(float isp_gain) {
    if (isp_gain < 4) return 0;
    // The line meets both neighbours: 0 at 4, about -10 at 6.4 and -25 at 10.
    return isp_gain < 10 ? to_int(isp_gain * -4.1666665f + 16.666664f) : -25;
}
}

int select_tuning(VrlTuningParam* tuning, const VrlTuningBlock* block, float gain) {
    *tuning = {};
    // A null block, or one without the magic, falls through to the table. A matching one is copied
    // by position, so the order here must follow the fields of VrlTuningParam.
    if (block && block->magic == VRL_TUNING_MAGIC) {
        *tuning = {1,
                   block->bright_ness,
                   block->curve_shadow,
                   block->curve_mid,
                   block->curve_highlight,
                   block->curve_contrast,
                   block->tone_contrast,
                   block->tone_length,
                   block->ai_intensity,
                   block->ai_portrait_intensity,
                   block->sharpness,
                   block->fEVBase,
                   block->lPortraitBright};
        // Of the copied values these three are held to a range; the others pass as they come.
        tuning->ai_intensity = std::clamp(tuning->ai_intensity, 0, 100);
        tuning->ai_portrait_intensity = std::clamp(tuning->ai_portrait_intensity, 0, 100);
        tuning->sharpness = std::clamp(tuning->sharpness, 0, 107);
        return ok;
    }
    // A gain that no limit exceeds, such as NaN, leaves the tuning cleared. With use_outer_param
    // at 0, config_sn_param then tunes by mode.
    for (const TuningByGain& entry : tunings)
        if (entry.limit > gain) {
            *tuning = {.use_outer_param = 1,
                       .bright_ness = entry.bright_ness,
                       .curve_shadow = 0,
                       .curve_mid = 0,
                       .curve_highlight = 0,
                       .curve_contrast = 0,
                       .tone_contrast = 20,
                       .tone_length = entry.tone_length,
                       .ai_intensity = entry.ai_intensity,
                       .ai_portrait_intensity = entry.ai_portrait_intensity,
                       .sharpness = 0,
                       .fEVBase = 100,
                       .lPortraitBright = 0};
            break;
        }
    return ok;
}

int config_sn_param(const TenebraState& state, TenebraInitParam& setup, effect_param* effect, ColourRatio* ratio,
                    float gain) {
    const CameraMode& mode = camera_mode(setup.cameramode);
    log_at(1, "pHandle->ai_model_index_cur = %d", state.ai_model_index_cur);
    // This is added to what the ratio already holds, so a second call with the same ratio would
    // shift it twice. R and B change, the greens do not.
    const float shift = colour_shift(mode.colour_shift, state, setup, gain, ratio->most > 2);
    ratio->lsc_color_ratio[0] += shift;
    ratio->lsc_color_ratio[3] += shift;

    VrlTuningParam& tuning = setup.tuning;
    // tuning refers into setup, so the mode's tuning stays there after the call.
    if (!tuning.use_outer_param) tune_by_mode(tuning, mode, gain);
    // With a face the value starts later and ends lower: gain 64 gives 16 instead of 20. It is
    // divided by difference_divisor below, which must not be 0.
    const int difference = setup.faces.count ? std::clamp(to_int((gain - 32) * 0.5f), 0, 40)
                                             : std::clamp(to_int((gain - 24) * 0.5f), 0, 50);
    *effect = {.bright_ness = tuning.bright_ness,
               .curve_shadow = tuning.curve_shadow,
               .curve_mid = tuning.curve_mid,
               .curve_highlight = tuning.curve_highlight,
               .curve_contrast = tuning.curve_contrast,
               .tone_contrast = tuning.tone_contrast,
               .tone_length = tuning.tone_length,
               .ai_intensity = tuning.ai_intensity,
               .ai_portrait_intensity = tuning.ai_portrait_intensity,
               .noise_backfill = std::min(to_int(2 * gain + 80), 100),
               .mf_noisevar = std::min(to_int(gain / 2 + 25), 100),
               .mf_difftor = difference / mode.difference_divisor,
               .sharpness = tuning.sharpness,
               .sn_scale = 1,
               .fEVBase = float(tuning.fEVBase) / 100,
               .lPortraitBright = tuning.lPortraitBright,
               .lSaturation = mode.desaturates ? saturation(GlobalIspGain) : 0};

    log_at(1, "use_outer_param = %d", int(tuning.use_outer_param));
    log_at(1, "mf_noisevar = %d", effect->mf_noisevar);
    log_at(1, "mf_difftor = %d", effect->mf_difftor);
    log_at(1, "bright_ness = %d", effect->bright_ness);
    log_at(1, "curve_shadow = %d", effect->curve_shadow);
    log_at(1, "curve_mid = %d", effect->curve_mid);
    log_at(1, "curve_highlight = %d", effect->curve_highlight);
    log_at(1, "curve_contrast = %d", effect->curve_contrast);
    log_at(1, "tone_contrast = %d", effect->tone_contrast);
    log_at(1, "tone_length = %d", effect->tone_length);
    log_at(1, "ai_intensity = %d", effect->ai_intensity);
    log_at(1, "ai_portrait_intensity = %d", effect->ai_portrait_intensity);
    log_at(1, "sharpness = %d", effect->sharpness);
    log_at(1, "fEVBase = %f", double(effect->fEVBase));
    log_at(1, "lPortraitBright = %d", effect->lPortraitBright);
    log_at(1, "lSaturation = %d", effect->lSaturation);
    const float* const colour = ratio->lsc_color_ratio;
    log_at(1, "lsc_color_ratio = %f %f %f %f", double(colour[0]), double(colour[1]), double(colour[2]),
           double(colour[3]));
    return ok;
}
