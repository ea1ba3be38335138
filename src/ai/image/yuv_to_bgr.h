// Semi-planar YUV of the full range becomes packed B, G, R.
//
// The destination's size counts, and the source is at least as large. An odd last column or row isn't written.
// -1: no descriptor or plane; -2: other formats, or a side below 2.
//
//     nv12_to_bgr24(&preview, &picture);
#pragma once
#include "ai/image/planes.h"

int nv12_to_bgr24(const KVIMOFFSCREEN* source, const KVIMOFFSCREEN* destination);
int nv21_to_bgr24(const KVIMOFFSCREEN* source, const KVIMOFFSCREEN* destination);
