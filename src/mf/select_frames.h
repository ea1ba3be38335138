// Of several frames of one exposure, brings the sharpest one to the front, and replaces blurred ones.
//
//     int reference = select_frames(frames, 2, 4, faces);    // the sharper of the first two; 4 stay as they are
#pragma once
#include <span>

#include "common/records.h"

// Returns the index that the reference had. With faces, sharpness is that of the first face, and frames whose face is
// 10 % brighter or darker than in the burst's mean count as blurred. These get the samples of the best frame after the
// reference, as long as `keep` frames stay as they are.
int select_frames(std::span<_tag_RAWImage> frames, int range, int keep, const faceInfo& faces);
