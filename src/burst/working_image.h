// A small 8-bit image of a frame, to compare it with another one: each block of pixels becomes one.
//
//     const PlaneBuffer<uint8_t> gray(memory, working_size(frame_size(frame), 4));
//     QHDRP_ConvertDownscale(frame, {gray}, nullptr, 4, &params);
//
// A YUV frame gives Y, U and V. A RAW frame gives its luma as a display shows it, and in planes 1 and 2 the upper and
// the lower 8 bits of a 12-bit linear level; at factor 2 it gives only its greens, without gains, in plane 0.
#pragma once
#include <array>

#include "burst/burst.h"

using WorkingPlanes = std::array<Out8, 3>;   // an empty one isn't written

// The factor, 1 … 8 for YUV and 2, 4 or 8 for RAW, is the side of a block. The ROI includes its right and bottom; null
// is the whole frame. A Bayer pattern holds at its corner. Only RAW needs parameters.
//
// Throws 3 for another format and for RAW at another factor; 2 for a factor beyond 1 … 8, a ROI outside the frame, a
// plane that is too small, and RAW without parameters.
void QHDRP_ConvertDownscale(const KVIMOFFSCREEN& frame, const WorkingPlanes& planes, const __tag_rect* roi, int factor,
                            const QHDRP_Params* params);

// What that writes of so many pixels: even sides, and what is left over is dropped.
inline cv::Size working_size(cv::Size pixels, int factor) { return pixels / (2 * factor) * 2; }
