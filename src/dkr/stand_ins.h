// Stages that are still to come. Each reports success and leaves the frames as they are; whoever brings the real one
// deletes it here.
#pragma once
#include "dkr/mf_denoise.h"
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
inline int mfdenoise(std::vector<_tag_RAWImage>& MFArray, const GainPlanes& shading, TenebraInitParam&, const effect_param&, KVIMOFFSCREEN& output) {
    return first_frame_alone(MFArray[0], shading, output);
}
inline int run_raw_mf(std::vector<_tag_RAWImage>& MFArray, const GainPlanes& shading, TenebraInitParam&, KVIMOFFSCREEN& output) {
    return first_frame_alone(MFArray[0], shading, output);
}

inline int getportraitmask(const _tag_RAWImage&, cv::Mat& /*mask*/, faceInfo&) { return ok; }

inline void get_warp_martix(RAW_HDR& hdr) {
    for (int i = 0; i < hdr.fusion_num; ++i)
        for (std::vector<cv::Mat>* images : {&hdr.gray_plain, &hdr.gray_track}) images->emplace_back(hdr.thumb_height, hdr.thumb_width, CV_8UC1, cv::Scalar(0));
}
inline void deghost_hardmask(RAW_HDR& hdr) {
    hdr.ghost_map = cv::Mat::zeros(hdr.thumb_height, hdr.thumb_width, CV_8UC1);
    hdr.hl_ghost = hdr.ghost_map.clone();
}
inline void raw_warp(RAW_HDR&, const std::vector<_tag_RAWImage>& /*working*/, const std::vector<_tag_RAWImage>& /*MFArray*/, __tag_rect&) {}
inline void estimate_portrait_bright(const RAW_HDR&, int32_t* /*lPortraitBright*/, const faceInfo&, int /*camera_mode*/) {}

inline void linearfusion_preprocess(RAW_HDR&) {}
inline void linearfusion_hdrplus(RAW_HDR&, const _tag_RAWImage& reference, cv::Mat& output, const effect_param&) { retyped(samples(reference), output.type()).copyTo(output); }
