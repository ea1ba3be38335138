// What the night pipeline does differently in some camera modes. A mode that isn't listed has the defaults, and a
// row names only what differs from them.
//
// Bursts from the API always have a tuning and a network; linear fusion and scene 10 are for other set-ups. Fields that
// need more than the mode say so. The library in brivex/ knows modes, too, but the pipeline doesn't tell it any.
//
//     const CameraMode& mode = camera_mode(GlobalCameraMode);
//     if (mode.protects_portrait()) ...                     // depends on the run: ask when it is needed
#pragma once
#include <algorithm>
#include <functional>
#include <iterator>
#include <limits>

#include "common/fixed_point.h"
#include "common/records.h"
#include "common/settings.h"
#include "dkr/camera_state.h"

// Conditions on the run in progress.
using Condition = bool (*)();
inline bool always() { return true; }
inline bool never() { return false; }
inline bool linear_fusion() { return GlobalCamerastate == state_linear; }
inline bool linear_fusion_or_scene_10() { return linear_fusion() || GlobalSceneMode == 10; }
inline bool not_in_scene_10() { return GlobalSceneMode != 10; }
template <int limit> bool lux_index_below() { return GlobalLuxIndex < limit; }

constexpr float unlimited = std::numeric_limits<float>::infinity();

// Looks by total gain, for bursts that come without a tuning.
inline void portrait_look(VrlTuningParam& tuning, float) {
    tuning.tone_length = 10;
    tuning.sharpness = 0;
    tuning.lPortraitBright = 100;
}
inline void contrast_look(VrlTuningParam& tuning, float gain) {
    tuning.tone_contrast = 20;
    tuning.tone_length = std::max(30 - to_int(2 * gain / 5), 1);
    tuning.sharpness = 50;
}
inline void soft_look(VrlTuningParam& tuning, float gain) { tuning.sharpness = std::max(80 - to_int(2 * gain / 3), 0); }
inline void grainy_look(VrlTuningParam& tuning, float gain) {
    tuning.ai_intensity = std::min(to_int(gain / 10 + 70), 95);
    tuning.sharpness = gain < 160 ? 60 : gain < 220 ? to_int(140 - gain / 2) : 30;
}

// Black levels that change with the ISP gain s: not at all below one gain, by offset + slope × s up to another one,
// then by the most.
struct BlackShift {
    float from = 0, to = 0;
    float offset = 0, slope = 0;
    int most = 0;
    int first_level = 0;                           // R, Gr, Gb, B: from this one on
    bool second_frame = false;                     // it moves too, its last level by more
};

// What the grid of R and B gains gets on top in the dark, for one AI model. The API uses others, and so
// none of its bursts gets any.
struct ColourShift {
    int ai_model = -1;
    bool on_hta = false;                           // only with the phone's neural unit
    float dark = 0, dark_shaded = 0;               // total gain above 200; shaded: the grid holds gains above 2
    float dim = 0, dim_shaded = 0;                 // above 128
};

struct CameraMode {
    int mode = 0;

    // Preprocessing
    int black_level = 0;                           // of all frames, whatever the caller says; 0: as the caller says
    BlackShift black_shift = {};
    ColourShift colour_shift = {};
    bool fades_shading = false;                    // high ISP gains correct less of the lens shading
    float bright_enough = 10;                      // total gain below which the middle exposure joins the brightest one
    bool selects_by_faces = false;                 // the sharpest frame isn't looked for when there are several faces
    int reference_range = VRL_MAX_FRAMES;          // frames of the merge from which the reference comes
    bool keeps_blurred = false;                    // the others are merged as they are

    // Merge: by module 1 in any burst, or else in those with faces below a total gain and an ISP gain
    bool module_1 = false;
    float module_1_total_gain = unlimited;
    float module_1_isp_gain = 1.5f;
    float merge_gain = 256;                        // sensor gain × ISP gain at most; what is missing comes afterwards
    int difference_divisor = 1;                    // of the difference that module 0 tolerates
    float clean_total_gain = 0;                    // below it, module 1 expects the noise
    float clean_divisor = 1;                       // of a sensor gain that much lower,
    bool merges_more = false;                      // and tolerates more of it

    // Look of a burst without a tuning
    void (*look)(VrlTuningParam&, float total_gain) = nullptr;

    // Alignment
    int tone_segments = 10;                        // in which thumbnails are brought to the reference's brightness
    bool ghosts_in_highlights = false;             // differences count there as elsewhere; noise is high from a later
                                                   // gain on
    bool finds_fine_ghosts = false;                // of a pixel or two
    bool measures_portrait = false;                // the first face's brightness sets how much faces are lifted

    // Weights of the demosaic fusion
    int weight_shift = 0;                          // of 256 levels: their bells move up by it,
    Condition shifts_weights = always;             // on this condition
    int weight_blur = 0;                           // px, side of the box that smooths them; 0: none
    bool weighs_portrait = false;                  // portraits come from the reference, unless it is bright there

    // What fusion does afterwards
    Condition protects_portrait = never;           // coarse levels don't fall below the brightest input there
    Condition guards_highlights = never;           // where highlights moved, the second-darkest input shows through
    Condition adjusts_faces = always;              // coarse levels go towards the two brightest inputs there,
    int face_middle = 128;                         // of 256 levels: fully up to this one,
    int face_divisor = 1;                          // and by this much less

    bool lifts_faces = false;                      // tone mapping brings them up to their brightness in the reference;
                                                   // not after the linear fusion

    // Denoise of the dark frames
    Condition wavelet_denoise = never;             // by wavelets instead of on several layers
    bool darkens_guide = false;                    // that of the layers, from a total gain of 16 on

    // Linear fusion
    bool twenty_bits = false;                      // instead of 15, with wider ghosts, and ResultYFix on the result
    int linear_weight_shift = 0;                   // in the place of weight_shift

    // What only the log tells
    bool desaturates = false;                      // at high ISP gains
    bool keeps_default_model = false;              // in a set-up without a network
};

inline constexpr ColourShift colour_shift_13 = {.ai_model = 13, .on_hta = true, .dark = 0.1f, .dark_shaded = 0.05f,
                                                .dim = 0.05f, .dim_shaded = 0.03f};

inline constexpr CameraMode camera_modes[] = {     // in ascending order
    {.mode = 515, .colour_shift = colour_shift_13, .fades_shading = true, .module_1 = true, .merge_gain = 64,
     .clean_total_gain = 60, .clean_divisor = 3, .look = portrait_look, .measures_portrait = true,
     .wavelet_denoise = always},
    {.mode = 516, .module_1 = true},
    {.mode = 524, .module_1 = true},
    {.mode = 528, .module_1 = true},
    {.mode = 530, .merge_gain = 32},
    {.mode = 1173, .bright_enough = 25},
    {.mode = 1391, .keeps_blurred = true, .module_1_total_gain = 256, .module_1_isp_gain = unlimited,
     .look = contrast_look},
    {.mode = 1421, .face_middle = 32},
    {.mode = 1422, .face_middle = 32},
    {.mode = 1424, .keeps_blurred = true},
    {.mode = 1428, .look = soft_look, .face_middle = 32},
    {.mode = 1548, .selects_by_faces = true, .look = grainy_look},
    {.mode = 1551, .keeps_default_model = true},
    {.mode = 1554, .selects_by_faces = true, .look = grainy_look},
    {.mode = 1566, .black_shift = {.from = 4, .to = 6, .offset = -32, .slope = 8, .most = 16, .first_level = 1}},
    {.mode = 1587, .difference_divisor = 5, .weight_blur = 12},
    {.mode = 1651, .reference_range = 2, .module_1_isp_gain = unlimited, .ghosts_in_highlights = true,
     .weight_blur = 12, .protects_portrait = always, .guards_highlights = linear_fusion, .twenty_bits = true},
    {.mode = 1655, .reference_range = 2, .module_1_isp_gain = unlimited, .ghosts_in_highlights = true,
     .weight_blur = 12, .protects_portrait = always, .guards_highlights = linear_fusion, .twenty_bits = true},
    {.mode = 1660, .reference_range = 2, .weight_shift = 7, .weight_blur = 12,
     .protects_portrait = linear_fusion_or_scene_10, .guards_highlights = always, .adjusts_faces = not_in_scene_10,
     .lifts_faces = true, .wavelet_denoise = linear_fusion, .linear_weight_shift = 7},
    {.mode = 2312, .fades_shading = true, .module_1 = true, .look = portrait_look, .measures_portrait = true,
     .wavelet_denoise = always},
    {.mode = 2316, .darkens_guide = true},
    {.mode = 2319,
     .black_shift = {.from = 4, .to = 10, .offset = 10.666668f, .slope = -2.6666667f, .most = -16,
                     .second_frame = true},
     .module_1 = true, .measures_portrait = true, .desaturates = true},
    {.mode = 2324,
     .colour_shift = {.ai_model = 17, .dark = 0.03f, .dark_shaded = 0.03f, .dim = 0.01f, .dim_shaded = 0.01f},
     .module_1_isp_gain = unlimited, .merge_gain = 16, .clean_total_gain = 64, .clean_divisor = 5, .merges_more = true},
    {.mode = 2329, .colour_shift = colour_shift_13, .fades_shading = true, .module_1 = true, .merge_gain = 64,
     .clean_total_gain = 60, .clean_divisor = 3, .look = portrait_look, .measures_portrait = true,
     .wavelet_denoise = always},
    {.mode = 2337, .module_1 = true, .merge_gain = 64},
    {.mode = 2341, .module_1_isp_gain = unlimited},
    {.mode = 2343, .module_1_isp_gain = unlimited, .clean_total_gain = 60, .clean_divisor = 5, .merges_more = true,
     .tone_segments = 20},
    {.mode = 8194, .black_level = 64, .black_shift = {.from = 2, .to = 4, .offset = 6, .slope = -3, .most = -6}},
    {.mode = 8199, .merge_gain = 64, .finds_fine_ghosts = true, .weight_blur = 7},
    {.mode = 8201, .merge_gain = 16},
    {.mode = 8206, .reference_range = 2, .protects_portrait = always},
    {.mode = 8208, .reference_range = 2, .module_1 = true, .weight_shift = 10, .shifts_weights = lux_index_below<340>,
     .weight_blur = 12, .weighs_portrait = true, .protects_portrait = always, .adjusts_faces = lux_index_below<385>,
     .face_divisor = 2, .lifts_faces = true},
};
static_assert(std::ranges::is_sorted(camera_modes, std::less_equal(), &CameraMode::mode), "ascending, each mode once");

inline const CameraMode& camera_mode(int mode) {
    static constexpr CameraMode ordinary;
    const CameraMode* const found = std::ranges::find(camera_modes, mode, &CameraMode::mode);
    return found == std::end(camera_modes) ? ordinary : *found;
}
