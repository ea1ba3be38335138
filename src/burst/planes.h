// Borders around a plane, and planes made larger by a power of two with straight lines between the samples.
//
//     QHDRP_PadPlane(gains, padded);                        // one sample before, the rest behind
//     QHDRP_UpscalePlane(map, padded, nullptr, 1);          // sample 2k + 1 lies on the plane's sample k
//
// A null rectangle is the whole destination.
#pragma once
#include "common/view.h"
#include "norvale_vrl.h"

// The destination is wider and higher than the source. Returns 0.
int QHDRP_PadPlane(In16 source, Out16 destination);

// The source reaches one sample beyond what the rectangle needs, both ways. Returns 0.
int QHDRP_UpscalePlane(OutS16 destination, InS16 source, const __tag_rect* rect, int shift);
void QHDRP_UpscaleRow(OutS16 destination, InS16 source, int y, int left, int right, int shift);

// Signed 8-bit maps in images of format 1793; with any other source nothing happens. Returns 0.
int QHDRP_UpscaleGrayImage(const KVIMOFFSCREEN* source, KVIMOFFSCREEN* destination, const __tag_rect* rect, int shift);
