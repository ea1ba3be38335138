// Several frames of the middle exposure become one with less noise, which takes the place of the first one.
//
//     std::optional<_tag_RAWImage> joining;
//     if (const int status = fuse_middle_exposure(levels, setup, joining)) return status;
//     if (joining) ...                       // it is bright enough to be merged with the brightest frames, too
#pragma once
#include <optional>

#include "dkr/exposure_levels.h"

constexpr size_t most_merged = 16;   // frames that a merge takes

// The joining frame is exposed like the brightest ones, and lies in the samples of the last one of the middle. Answers
// 4 without memory, when all frames but the first are lost. A refusal leaves them alone, and the burst goes on.
int fuse_middle_exposure(const ExposureLevels& levels, TenebraInitParam& setup, std::optional<_tag_RAWImage>& joining);
