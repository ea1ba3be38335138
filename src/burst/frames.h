// Which frames the library takes: Bayer of any depth, or YUV as a camera gives it.
//
//     require_burst(frames);
//     require_like(*output, frames[0]);
//
// Another format throws 3; whatever else is wrong throws 2.
#pragma once
#include <span>

#include "common/raw_format.h"

inline bool is_raw_frame(const KVIMOFFSCREEN& frame) { return RawFormat(frame.u32PixelArrayFormat).depth != 0; }
inline cv::Size frame_size(const KVIMOFFSCREEN& frame) { return {frame.i32Width, frame.i32Height}; }

// It has pixels, every plane of its format, and pitches that hold its rows.
void require_frame(const KVIMOFFSCREEN& frame);

// A frame of the other one's size and format.
void require_like(const KVIMOFFSCREEN& frame, const KVIMOFFSCREEN& other);

// Frames like the first one, whose sides are even.
void require_burst(std::span<const KVIMOFFSCREEN> frames);

// A plane of 16-bit samples, whatever its format says.
void require_samples(const KVIMOFFSCREEN& image);
