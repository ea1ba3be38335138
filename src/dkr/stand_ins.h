// Stages that are still to come. Each reports success and leaves the frames as they are; whoever brings the real one
// deletes it here.
#pragma once
#include "dkr/merge/merge.h"
#include "dkr/raw_hdr.h"

// One frame instead of the merge.
inline int first_frame_alone(_tag_RAWImage& frame, const GainPlanes& shading, const KVIMOFFSCREEN& output) {
    apply_lsc_digitalgain(frame, shading);
    frame.ispGain = 1;
    _tag_RAWImage merged = frame;
    merged.data = reinterpret_cast<uint16_t*>(output.pu8Plane[0]);
    copy_samples(frame, merged);
    return ok;
}
inline int run_raw_mf(std::vector<_tag_RAWImage>& MFArray, const GainPlanes& shading, TenebraInitParam&, KVIMOFFSCREEN& output) {
    return first_frame_alone(MFArray[0], shading, output);
}

inline int getportraitmask(const _tag_RAWImage&, cv::Mat& /*mask*/, faceInfo&) { return ok; }

inline void linearfusion_preprocess(RAW_HDR&) {}
inline void linearfusion_hdrplus(RAW_HDR&, const _tag_RAWImage& reference, cv::Mat& output, const effect_param&) {
    retyped(samples(reference), output.type()).copyTo(output);
}
