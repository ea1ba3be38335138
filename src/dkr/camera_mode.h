// What the night pipeline does differently in some camera modes. A mode that isn't listed has the defaults, and a
// row names only what differs from them.
//
//     const CameraMode& mode = camera_mode(GlobalCameraMode);
//     if (mode.protects_portrait()) ...                     // depends on the run: ask when it is needed
#pragma once
#include <algorithm>
#include <functional>
#include <iterator>

#include "common/settings.h"

// Conditions on the run in progress.
using Condition = bool (*)();
inline bool always() { return true; }
inline bool never() { return false; }
inline bool linear_fusion() { return GlobalCamerastate == 3; }
inline bool linear_fusion_or_scene_10() { return linear_fusion() || GlobalSceneMode == 10; }
inline bool not_in_scene_10() { return GlobalSceneMode != 10; }
template <int limit> bool lux_index_below() { return GlobalLuxIndex < limit; }

struct CameraMode {
    int mode = 0;

    // Fusion weights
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

    bool wavelet_denoise = false;                  // of the dark frames, instead of the multi-layer one
    bool lifts_faces = false;                      // tone mapping brings faces up to their brightness in the reference
};

inline constexpr CameraMode camera_modes[] = {     // in ascending order
    {.mode = 515, .wavelet_denoise = true},
    {.mode = 1421, .face_middle = 32},
    {.mode = 1422, .face_middle = 32},
    {.mode = 1428, .face_middle = 32},
    {.mode = 1587, .weight_blur = 12},
    {.mode = 1651, .weight_blur = 12, .protects_portrait = always, .guards_highlights = linear_fusion},
    {.mode = 1655, .weight_blur = 12, .protects_portrait = always, .guards_highlights = linear_fusion},
    {.mode = 1660, .weight_shift = 7, .weight_blur = 12, .protects_portrait = linear_fusion_or_scene_10,
     .guards_highlights = always, .adjusts_faces = not_in_scene_10, .lifts_faces = true},
    {.mode = 2312, .wavelet_denoise = true},
    {.mode = 2329, .wavelet_denoise = true},
    {.mode = 8199, .weight_blur = 7},
    {.mode = 8206, .protects_portrait = always},
    {.mode = 8208, .weight_shift = 10, .shifts_weights = lux_index_below<340>, .weight_blur = 12, .weighs_portrait = true,
     .protects_portrait = always, .adjusts_faces = lux_index_below<385>, .face_divisor = 2, .lifts_faces = true},
};
static_assert(std::ranges::is_sorted(camera_modes, std::less_equal(), &CameraMode::mode), "ascending, each mode once");

inline const CameraMode& camera_mode(int mode) {
    static constexpr CameraMode ordinary;
    const CameraMode* const found = std::ranges::find(camera_modes, mode, &CameraMode::mode);
    return found == std::end(camera_modes) ? ordinary : *found;
}
