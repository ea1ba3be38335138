// Stages that are still to come. Each reports success and leaves the frames as they are; whoever brings the real one
// deletes it here.
#pragma once
#include "dkr/raw_hdr.h"

inline int getportraitmask(const _tag_RAWImage&, cv::Mat& /*mask*/, faceInfo&) { return ok; }

inline void linearfusion_preprocess(RAW_HDR&) {}
inline void linearfusion_hdrplus(RAW_HDR&, const _tag_RAWImage& reference, cv::Mat& output, const effect_param&) {
    retyped(samples(reference), output.type()).copyTo(output);
}
