// The merge: several frames of one exposure become one with less noise.
//
//     const int module = chooseMFModule(faces.count, cameramode, MFArray[0].totalGain, MFArray[0].ispGain);
//     const float missing = refine_digital_gain(MFArray[0]);          // 1: nothing is
//     int status = RAWMFDenoise(MFArray, shading, setup, effect, output, module);
//
// The result is in frame 0 and in the output's plane, without lens shading and black level. Each module also narrows
// setup.croprect to what is valid in all frames.
#pragma once
#include <vector>

#include "common/records.h"
#include "mf/lens_shading.h"

// 0 the burst merge library, 1 the multi-frame denoise library, 3 tile matching by MF_Impl (only on request).
int chooseMFModule(int faces, int camera_mode, float total_gain, float isp_gain);

// Lowers the ISP gain of very dark frames, so that the merge keeps its highlights. Returns what the result has to be
// multiplied by.
float refine_digital_gain(_tag_RAWImage& frame);

int RAWMFDenoise(std::vector<_tag_RAWImage>& MFArray, const GainPlanes& shading, TenebraInitParam& setup,
                 const effect_param& effect, KVIMOFFSCREEN& output, int module);

// A frame like this one, whose samples are the output's.
_tag_RAWImage in_output(_tag_RAWImage frame, const KVIMOFFSCREEN& output);

// Copies samples, with what they hold above black times the gain.
void copy_brightened(const _tag_RAWImage& from, const _tag_RAWImage& to, float gain);

// Narrows the crop to what modules 1 and 3 report as valid, less a border.
void narrow_to_inside(__tag_rect& crop, const __tag_rect& valid);

// What modules 0 and 1 end with: takes lens shading and black level out of the merged frame in the output's plane,
// and copies it into frame 0, whose ISP gain is 1 from then on.
void finish_merge(_tag_RAWImage& frame, const GainPlanes& shading, const KVIMOFFSCREEN& output);
