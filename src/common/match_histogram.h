// Gives an image the brightness of another one: each tenth of its pixels, from dark to bright, goes to where that
// tenth lies in the other.
//
//     matchHistogram(gray, reference, 10);       // 8-bit images of one size
#pragma once
#include <array>
#include <cstdint>

#include "common/view.h"

void matchHistogram(Out8 image, In8 reference, int segments);

using Histogram = std::array<uint32_t, 256>;
Histogram getHist(In8 image);
std::array<uint8_t, 256> histogram_match_lut(const Histogram& image, const Histogram& reference, int segments);
void QHDRP_ApplyLut(Out8 image, const std::array<uint8_t, 256>& lut);
