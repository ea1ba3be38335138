// Takes lens shading and black level out of a single frame, and puts its digital gain in.
//
//     correct_raw_image(raw, lsc, shading_strength(camera_mode, raw.ispGain));
#pragma once
#include "common/records.h"

// The grid is left with the gains of that strength.
void correct_raw_image(const _tag_RAWImage& raw, _tag_NOR_LenshadingTable& lsc, float strength);

// How much of the lens shading the camera mode corrects at this ISP gain: 0.4 … 1.
float shading_strength(int camera_mode, float isp_gain);
