// Lifts what lies in dark surroundings and leaves what lies in bright ones: shadows open up and keep their contrast.
// Then it bends all tones a little for contrast overall.
//
//     int status = ltm_process(nullptr, gray, {.length = 20, .contrast = 20});
//
// Works in place, on a small image: levels are 0 … 1023, as a display shows them.
#pragma once
#include <vector>

#include "common/view.h"
#include "platform/memory.h"

struct ToneMapping {
    int length;     // how far shadows are lifted: 50 lifts the darkest 3.8 times; 0 or less: not at all
    int contrast;   // 0 … 100, and anything else stands for 20
};
enum class Levels { displayed, linear };   // the result is as displayed either way

// 2: the width or height is odd; 4: no memory. The image is unchanged then.
int ltm_process(MemMgrHandle manager, OutS16 image, ToneMapping parameters, Levels levels = Levels::displayed);

// The gain, Q10, for each darkness of the surroundings (local_darkness.h), taken as an unsigned number.
std::vector<uint16_t> ltm_tone_table(int length);
