// Brings the samples of a burst to a common scale: the merges know one bit depth, one black level and one digital gain.
//
//     batchConvertRawBits(frames, 14);
//     even_out_black_levels(frames);
//     even_out_isp_gains(frames);            // frames in ascending order of exposure
//     shift_black_levels(frames, camera_mode(GlobalCameraMode).black_shift, GlobalIspGain);
#pragma once
#include <vector>

#include "common/records.h"
#include "dkr/camera_mode.h"

// Samples and black levels of all frames, as far as those aren't in the new range already.
void batchConvertRawBits(std::vector<_tag_RAWImage>& frames, int depth);

// That of the first frame's red. With a digital gain any other one would tint the shadows: all colours and frames get
// the same. White stays where it is.
void even_out_black_levels(std::vector<_tag_RAWImage>& frames);

// Frames of one exposure get the lowest of theirs, but no less than 1, which would clip the others: their samples get
// the rest.
void even_out_isp_gains(std::vector<_tag_RAWImage>& frames);

// Where the camera mode wants the levels elsewhere than the caller; samples stay.
void shift_black_levels(std::vector<_tag_RAWImage>& frames, const BlackShift& shift, float isp_gain);
