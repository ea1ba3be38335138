// Corrects the tones of a fused image where they are coarse, while its pyramid is put together: bright areas make room
// for what was cut off, the tuning's look goes on, and faces move towards the two brightest exposures.
//
// Detail comes from finer levels afterwards, and stays as it is.
#pragma once
#include <vector>

#include "common/records.h"
#include "common/view.h"

constexpr int look_level = 3;   // of the pyramid, 0 being the full size

// fused is this level of the fused pyramid, out of 2^bits − 1; images are the exposures' own pyramids, the brightest
// last. The portrait has the size of the level, or is empty. The look is a table from tone_tables.h.
void axb_adjustFusion_face(OutS16 fused, In8 portrait, const std::vector<std::vector<cv::Mat>>& images, int level,
                           int bits, const effect_param& effect, const std::vector<uint16_t>& look);
