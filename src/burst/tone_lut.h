// How the merge sees brightness when it compares frames: as on a display, 10 bits in, 8 bits out.
#pragma once
#include <cstdint>

constexpr int tone_lut_size = 1024;

// Dark up to the black level, and nearly white from 1 / scale of the range above it.
void QHDRP_BuildToneLut(uint8_t* lut, int black, float scale);
