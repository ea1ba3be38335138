// The kinds of burst that `camerastate` of the set-up tells apart. Any other number counts as hand-held.
#pragma once

constexpr int state_tripod = 1;      // nothing moves: the brightest exposure is one frame, without the AI denoise
constexpr int state_hand_held = 2;   // the demosaic fusion; what the exported functions ask for
constexpr int state_linear = 3;      // the linear fusion, for which two exposures do
