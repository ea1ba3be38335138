// Blocks of a YUV frame become pixels of three full planes: each is the mean of a few taps in its block, cut off.
//
//     bin_yuv(frame, {0, 0}, 8, {y, u, v});
#pragma once
#include "burst/working_image.h"

// The first block begins at the origin, and the frame holds every block of the planes. At factor 1 chroma is brought
// to full width.
void bin_yuv(const KVIMOFFSCREEN& frame, cv::Point origin, int factor, const WorkingPlanes& planes);
