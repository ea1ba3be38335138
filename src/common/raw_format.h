// Pixel-array format codes of Bayer frames: bit depth and pattern in one number.
#pragma once
#include <cstdint>

#include <opencv2/core.hpp>

#include "common/records.h"

// Leaves both outputs as they are for a code that isn't one.
void parse_raw_format(uint32_t format, int32_t* depth, int32_t* pattern);

// For 10, 12 and 14 bits.
uint32_t combine_format(int pattern, int depth);

// Describes the samples of a 16-bit image without copying them.
void convertRaw2Kvim(const cv::Mat& src, KVIMOFFSCREEN* kvim, int pattern, int depth);
