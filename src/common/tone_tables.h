// The look of the tones, as the tuning gives it: one table over all levels of a bit depth.
//
//     const std::vector<uint16_t> look = adjustParamGetTable({.mid = 20, .contrast = 10}, 14);
#pragma once
#include <cstdint>
#include <vector>

struct ToneLook {           // percent; 0: none
    int mid = 0;            // lifts mid tones
    int brightness = 0;     // lifts what is bright already
    int contrast = 0;
};

// Mid tones first, contrast last. Without any look the lower half comes out one level higher.
std::vector<uint16_t> adjustParamGetTable(const ToneLook& look, int bits);
