// One RAW frame as the stages take it, over samples that the test keeps. All gains are 1.
//
//     _tag_RAWImage frame = raw_over(samples, QBP_GRBG);
#pragma once
#include "common/bayer.h"
#include "common/records.h"

inline _tag_RAWImage raw_over(const cv::Mat1w& samples, int pattern = QBP_RGGB, int depth = 14) {
    _tag_RAWImage raw = {};
    raw.data = reinterpret_cast<uint16_t*>(samples.data);
    raw.width = samples.cols;
    raw.height = samples.rows;
    raw.pitch = int32_t(samples.step[0]);
    raw.bitDepth = depth;
    raw.bayer = pattern;
    raw.sensorGain = raw.ispGain = raw.totalGain = 1;
    std::ranges::fill(raw.awbGain, 1.0f);
    return raw;
}
