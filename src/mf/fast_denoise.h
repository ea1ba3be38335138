// Draws each sample of a Bayer frame towards the mean around it, by a part of that mean: small differences vanish,
// edges stay.
//
//     fastRawDenoise(raw, spare, 0.11f, 15, QBP_RGGB);        // 0.11: up to 11 % of the mean
#pragma once
#include "common/bayer.h"
#include "common/view.h"

// Samples have up to 15 bits. `reference` is as large as the image, and receives a copy of what came in. The two
// outer rows and columns stay. Returns 0.
int fastRawDenoise(OutS16 image, OutS16 reference, float strength, int bits, _tag_NOR_BAYER_PATITEMN pattern);
