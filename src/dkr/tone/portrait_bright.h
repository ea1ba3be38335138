// How much the tone mapping should lift the first face: the darker it is in the reference, the more.
//
//     estimate_portrait_bright(hdr, &effect.lPortraitBright, faces, GlobalCameraMode);     // 0 … 100
#pragma once
#include "dkr/raw_hdr.h"

// Only in some camera modes, and when there is a face.
void estimate_portrait_bright(const RAW_HDR& hdr, int32_t* lPortraitBright, const faceInfo& faces, int mode);
