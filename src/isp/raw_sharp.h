// Sharpens a Bayer frame: each sample moves away from the mean of its colour around it, by a gain that follows how much
// detail there is, how bright it is, and how near the place is to the centre.
//
//     KVIMOFFSCREEN raw;
//     convertRaw2Kvim(frame, &raw, QBP_RGGB, 14);
//     int status = raw_sharp(nullptr, &raw, &raw, {.strength = 40, .strength_base = 40});
//
// It works on 12 bits: a flat frame of 14 comes back with its two lowest bits changed.
#pragma once
#include "common/records.h"
#include "platform/memory.h"

struct SharpSettings {
    int32_t strength = 0;                               // gain of medium details in 1/128; from 70 on it grows five
    int32_t strength_base = 0;                          // times as fast, up to 255. The base is for strong details
    int32_t gain_length = 92;                           // 0 … 128: all details beyond it count as the strongest
    float channel_gain[4] = {1, 1, 1, 1};               // of the four sites, as are the levels
    uint32_t black_level[4] = {0, 0, 0, 0};             // 12 bits
    uint32_t white_level[4] = {4095, 4095, 4095, 4095}; // 12 bits
    int32_t curve_weight = 92, curve_level = 64;        // lift the dark levels when the level is above 83
    int32_t shadow_strength = 0;                        // above 0, dark places go towards grey
    bool centre_weighting = true;                       // false: the whole frame is sharpened like its centre
};

// Frames of 10, 12 or 14 bits, both of one size and format; they may be the same. Status 2: a side that is odd or
// below 128, or settings out of range; 3: another format; 4: no memory. Then nothing is written.
int raw_sharp(MemMgrHandle memory, const KVIMOFFSCREEN* source, KVIMOFFSCREEN* destination,
              const SharpSettings& settings);
