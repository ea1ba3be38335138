// Takes noise out of a Bayer frame scale by scale: what differs from the smoother picture by less than the noise of
// that scale goes.
//
//     wavelet_denoise_dcraw(raw, mask, 1.4f, 14);             // only where the mask shows content
#pragma once
#include "common/view.h"

// The mask has a quarter of the frame's size; the frame is worked on in tiles, each where more than three of its mask
// pixels reach 33. The outer six rows and columns stay. Returns 0.
int wavelet_denoise_dcraw(Out16 image, In8 mask, float strength, int bits);
