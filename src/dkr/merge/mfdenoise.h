// Module 0 of the merge: the burst merge library, with frames aligned by tracked corners.
#pragma once
#include "burst/burst.h"
#include "dkr/merge/merge.h"

// As RAWMFDenoise. After a failure frame 0 and the crop are as they were.
int mfdenoise(std::vector<_tag_RAWImage>& MFArray, const GainPlanes& shading, TenebraInitParam& setup,
              const effect_param& effect, KVIMOFFSCREEN& output);

// The tracker, as that library asks for it.
AlignGray align_gray_to(In8 reference, int frames);
