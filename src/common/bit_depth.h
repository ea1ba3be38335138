// Samples of one bit depth become samples of another: halves round up, and nothing exceeds the new range.
#pragma once
#include "common/view.h"

void convert_bits(In16 in, Out16 out, int in_bits, int out_bits);   // out may be in

// The same over bytes, with one pitch for both; equal depths write nothing.
void CovertRawToCertainBit(unsigned char* src, unsigned char* dst, int width, int height, int pitch, int in_bits, int out_bits);
