// Shrinks a picture: each pixel is the mean of a box of whole pixels, cut off.
//
// The boxes begin at the second column and row of the source; where one is empty, the nearest sample stands in.
// -1: no descriptor or plane; 4: the heap has no room for the sums of a row.
//
//     resize_area_bgr(&photograph, &small);
#pragma once
#include "ai/image/planes.h"

// -2: the destination is wider than the source.
int resize_area_bgr(const KVIMOFFSCREEN* source, const KVIMOFFSCREEN* destination);

// Both are marked as NV21, whatever the order of their pairs; the destination has even sides, both of them smaller
// than the source's. Else -2.
int resize_area_yuv420sp(const KVIMOFFSCREEN* source, const KVIMOFFSCREEN* destination);
