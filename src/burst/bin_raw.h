// Blocks of RAW samples become 8-bit pixels, as a display shows them: above black, with the white balance in.
//
//     bin_raw(samples, format, params, 4, {gray});               // gray is a quarter as wide and high
#pragma once
#include "burst/working_image.h"
#include "common/raw_format.h"

// The planes of QHDRP_ConvertDownscale, at factor 2, 4 or 8.
void bin_raw(In16 raw, RawFormat format, const QHDRP_Params& params, int factor, const WorkingPlanes& planes);

// R, G and B of blocks of 8 x 8 samples, without the ISP gain.
void bin_raw_to_colour(In16 raw, RawFormat format, const QHDRP_Params& params, View<cv::Vec3b> rgb);

// A tone for each level of green light, 0 … 4095. A frame's own tones are all equally frequent in it: there is contrast
// wherever its light lies, also where a display shows hardly any.
using LightTones = std::array<uint8_t, 4096>;
LightTones even_tones(In16 raw, RawFormat format, const QHDRP_Params& params, int factor);

// The greens of blocks, in such tones and without gains. The factor is 4 or 8.
void bin_raw_to_tones(In16 raw, RawFormat format, const QHDRP_Params& params, int factor, const LightTones& tones,
                      Out8 gray);
