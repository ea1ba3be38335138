// Makes the picture that a segmentation model sees out of the caller's image: cropped, resized, turned, B, G, R.
//
// An angle that is no multiple of 90 leaves the picture unturned. That is a Fault, 2, for BGR images and for YUV images
// that are resized by area.
#pragma once
#include "ai/portrait/handle.h"
#include "ai/portrait/segmentation.h"

void QSEG_PrepareInput(const QSegHandle& handle, const KVIMOFFSCREEN& image, const QSegRect* crop, int32_t angle,
                       uint8_t* picture, QSegResize mode);

// Clockwise, between pictures without gaps; 0 and 360 copy. 2 for an angle that is no multiple of 90.
int QSEG_RotatePacked(int32_t angle, const uint8_t* source, uint8_t* destination, int channels, cv::Size source_size);
