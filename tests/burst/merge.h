// One burst through the whole interface, with settings that a test may change.
#pragma once
#include <opencv2/imgproc.hpp>

#include "burst/handle.h"
#include "common/bayer_planes.h"
#include "common/raw_format.h"

// The descriptors must share the matrices' samples, since the merged picture comes back through
// one, so keep the matrices alive while they are in use.
inline std::vector<KVIMOFFSCREEN> describe(const std::vector<cv::Mat1w>& frames, int pattern, int depth) {
    std::vector<KVIMOFFSCREEN> images(frames.size());
    for (size_t i = 0; i < frames.size(); ++i) convertRaw2Kvim(frames[i], &images[i], pattern, depth);
    return images;
}

// A tracker that finds no motion for a frame. Unlike an empty align_to it still lets registration
// run, so a reference can be chosen.
inline AlignGray as_they_lie(In8, int) {
    return [](Out8, int) { return std::nullopt; };
}

struct Merge {
    int pattern = QBP_RGGB, depth = 14;
    QHDRP_Params params = {.blackLevel = {1024, 1024, 1024, 1024}, .wbGain = {1, 1, 1, 1}, .sensorGain = 16,
                           .ispGain = 1};
    QHDRP_RunParams run = {.strength = 1.5f};
    uint32_t noise = 33;
    uint32_t convMode = QHDRP_conv_standard;
    int threadMode = QHDRP_single_pass;
    QHDRP_Switches switches = {};
    QHDRP_Reference reference = {};
    AlignGrayTo align_to = {};     // none: no registration
    int Error_HVX = 0;

    int registered = 0, refIndex = 0, status = 0;
    __tag_rect valid = {};
    cv::Mat1w support = {};

    // Settings go into the handle first, because registration and the merge both read them there.
    // The merge runs even when registration fails, so the two results stay apart in registered and
    // status.
    int operator()(std::span<const KVIMOFFSCREEN> frames, KVIMOFFSCREEN output, KVIMOFFSCREEN* small = nullptr) {
        HDRPHandle* handle = nullptr;
        if ((status = QHDRP_HDRPLUS_Init(nullptr, convMode, &handle))) return status;
        QHDRP_SetThreadMode(handle, threadMode);
        QHDRP_SetParams(handle, params);
        handle->Error_HVX = Error_HVX;
        if (align_to) registered = QHDRP_ProcessFrames_MT(handle, frames, reference, align_to);
        // Has to be read before the handle is released.
        refIndex = handle->refIndex;
        status = QHDRP_RunHighDynamicRangePlusImage(handle, frames, switches, noise, run, &output, small, &valid);
        QHDRP_HDRPLUS_Uninit(handle);
        return status;
    }

    cv::Mat1w operator()(const std::vector<cv::Mat1w>& frames) {
        // Starts black, so a handle that cannot be set up leaves zeros here rather than stray
        // memory.
        const cv::Mat1w out(frames[0].size(), uint16_t(0));
        support = cv::Mat1w(out.rows / 4, out.cols / 4);
        KVIMOFFSCREEN small = describe({support}, pattern, depth)[0];
        (*this)(describe(frames, pattern, depth), describe({out}, pattern, depth)[0], &small);
        return out;
    }
};

inline bool same(const cv::Mat& a, const cv::Mat& b) { return cv::norm(a, b, cv::NORM_INF) == 0; }

// Each colour by itself; sigma counts quads.
inline cv::Mat1w blurred(const cv::Mat1w& frame, double sigma) {
    // The four planes lie one below the other: a frame of 384 x 512 becomes 768 x 256.
    cv::Mat1w planes(2 * frame.rows, frame.cols / 2), out(frame.size());
    split_bayer(frame, planes);
    for (int site = 0; site < 4; ++site) {
        const cv::Mat plane = planes.rowRange(site * frame.rows / 2, (site + 1) * frame.rows / 2);
        // The clone keeps the filter from reading neighbouring planes across the border of the
        // view, and the result lands in planes because size and type already match.
        cv::GaussianBlur(plane.clone(), plane, {}, sigma);
    }
    join_bayer(planes, out);
    return out;
}
