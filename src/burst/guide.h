// Small smooth 8-bit pictures of a tile, and how two of them differ: where a frame can't be trusted.
//
//     const GuideTone tone(tone_lut, black, gains);
//     make_guide(reference, reference_guide, 2, tone, scratch);            // a box of 5 x 5
//     make_guide(frame, guide, 2, tone, scratch);
//     compare_guides(guide, reference_guide, pattern, threshold, map);
//
// Tiles and their guides are taken apart into colour planes. Samples are 14 bits.
#pragma once
#include <cstdint>
#include <vector>

#include "burst/tone_lut.h"
#include "common/view.h"

// What a guide shows for each sample: lifted about the black level by the gain of its site, then as a display does.
class GuideTone {
public:
    GuideTone(const uint8_t* lut, int black, const float (&gains)[4]);
    const uint8_t* of(int site) const { return &levels_[size_t(site) << 14]; }

private:
    std::vector<uint8_t> levels_;
};

// Radius 1 or 2: the mean of a square window. 0: the median of three samples, first down, then across.
// The scratch is that of box_sums.
void make_guide(In16 tile, Out8 guide, int radius, const GuideTone& tone, uint32_t* scratch);

// For each Bayer cell 128 and half the difference, within 15. The greens decide, unless another colour differs by
// clearly more. Differences shrink by the threshold first.
void compare_guides(In8 guide, In8 reference, int pattern, int threshold, Out8 map);

// The greens of each Bayer cell, without gain.
void QHDRP_GreenGuide(In16 tile, Out8 green, int pattern, const uint8_t* lut);

// The greens of each Bayer cell as a guide of radius 1 shows them. It works in `other`, a plane of the same size.
void QHDRP_GreenGuideHalf(In16 tile, Out8 green, int pattern, const GuideTone& tone, Out8 other, uint32_t* scratch);
