// Resizes a picture of 1 to 4 channels by area: where it shrinks both ways, each pixel is the mean of what it covers,
// parts of pixels too; else it lies between its neighbours. It rounds otherwise than the kernels of ai/image.
//
//     QSEG_AreaResize(packed_rows(photograph, {640, 480}, 3), packed_rows(small, {320, 320}, 3), 3);
//
// The functions below it resize pictures without gaps between their rows. All throw their Faults.
#pragma once
#include "ai/image/planes.h"
#include "ai/portrait/rect.h"
#include "platform/memory.h"

void QSEG_AreaResize(In8 source, Out8 destination, int channels);

void QSEG_AreaResizeBgr(const uint8_t* source, cv::Size source_size, uint8_t* destination, cv::Size size);
void QSEG_CropAreaResizeBgr(const uint8_t* source, cv::Size source_size, uint8_t* destination, cv::Size size,
                            const QSegRect& crop);

// Masks take the bilinear way. Without a rectangle, all of the source.
void QSEG_ResizeGray(MemMgrHandle mem, In8 source, Out8 destination);
void QSEG_CropResizeGray(MemMgrHandle mem, In8 source, Out8 destination, const QSegRect* crop);

template <class Byte> View<Byte> cropped(View<Byte> picture, const QSegRect& crop, int channels = 1) {
    return picture.part({crop.left * channels, crop.top, crop.width() * channels, crop.height()});
}
