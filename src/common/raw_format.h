// Pixel-array format codes of Bayer frames: bit depth and pattern in one number.
#pragma once
#include <cstdint>

#include <opencv2/core.hpp>

#include "common/records.h"

// Leaves both outputs as they are for a code that isn't one.
void parse_raw_format(uint32_t format, int32_t* depth, int32_t* pattern);

// The same as a record: depth 0 and RGGB for a code that isn't one.
struct RawFormat {
    int32_t depth = 0, pattern = 0;
    explicit RawFormat(uint32_t code) { parse_raw_format(code, &depth, &pattern); }
};

// For 10, 12 and 14 bits.
uint32_t combine_format(int pattern, int depth);

// Describes the samples of a 16-bit image without copying them.
void convertRaw2Kvim(const cv::Mat& src, KVIMOFFSCREEN* kvim, int pattern, int depth);

// The way back: a header over the samples of a frame. A pitch of 0 stands for rows without a gap.
inline cv::Mat samples(const KVIMOFFSCREEN& frame) {
    const size_t step = frame.i32Pitch[0] ? size_t(frame.i32Pitch[0]) : size_t(cv::Mat::AUTO_STEP);
    return {frame.i32Height, frame.i32Width, CV_16UC1, frame.pu8Plane[0], step};
}
