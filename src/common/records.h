// The records that the stages of the night pipeline share. Those that cross the C border are in norvale_vrl.h.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>

#include <opencv2/core.hpp>

#include "common/parallel.h"
#include "common/view.h"
#include "norvale_vrl.h"

static_assert(sizeof(KVIMOFFSCREEN) == 64 && offsetof(KVIMOFFSCREEN, pu8Plane) == 16);
static_assert(sizeof(VrlInputImages) == 1456 && offsetof(VrlInputImages, images) == 16 &&
              offsetof(VrlInputImages, ev) == 1296);
static_assert(sizeof(VrlInputInfo) == 16568 && offsetof(VrlInputInfo, bEnableLSC) == 160 &&
              offsetof(VrlInputInfo, flscTable) == 184);
static_assert(sizeof(VrlFaceInput) == 24 && sizeof(VrlTuningBlock) == 60 && sizeof(LibVersion) == 56);

// One RAW frame of the burst. Stages work on its samples in place.
struct _tag_RAWImage {
    uint16_t* data;
    int32_t width;
    int32_t height;
    int32_t pitch;         // bytes
    int32_t bitDepth;      // 10, 12, 14 or 16
    int32_t bayer;         // _tag_NOR_BAYER_PATITEMN
    float ev;
    float sensorGain;
    float ispGain;
    float totalGain;       // sensorGain × ispGain
    float adrcGain;
    float shutter;
    float awbGain[3];      // R, G, B
    int32_t reserved[9];
    int32_t blackLevel[4]; // R, Gr, Gb, B
    int32_t luxIndex;
    int64_t reserved2;
    int32_t rotation;      // degrees
};
static_assert(sizeof(_tag_RAWImage) == 136 && offsetof(_tag_RAWImage, blackLevel) == 100 &&
              offsetof(_tag_RAWImage, rotation) == 128);

// In the unit of the shutter.
inline float exposure(const _tag_RAWImage& frame) { return frame.shutter * frame.sensorGain * frame.ispGain; }

// A header over the frame's samples: 16 bits, one channel.
inline cv::Mat samples(const _tag_RAWImage& frame) {
    const size_t step = frame.pitch ? size_t(frame.pitch) : size_t(cv::Mat::AUTO_STEP);
    return {frame.height, frame.width, CV_16UC1, frame.data, step};
}

// Between frames of one size.
inline void copy_samples(const _tag_RAWImage& from, const _tag_RAWImage& to) {
    copy_rows(In16(samples(from)), Out16(samples(to)));
}

inline cv::Rect as_rect(const __tag_rect& r) { return {r.left, r.top, r.right - r.left, r.bottom - r.top}; }

// Leaves of a rectangle what lies in the other one too.
inline void narrow(__tag_rect& rect, const __tag_rect& other) {
    rect = {std::max(rect.left, other.left), std::max(rect.top, other.top),
            std::min(rect.right, other.right), std::min(rect.bottom, other.bottom)};
}

struct faceInfo {
    int32_t count;         // 0 .. 4
    __tag_rect* rects;
    int32_t* rotation;     // one for each face
};

struct _tag_NOR_LenshadingTable {
    int64_t bEnableLSC;
    int32_t i32LSCWidth;
    int32_t i32LSCHeight;
    float flscTable[4][VRL_LSC_CELLS];   // R, Gr, Gb, B, each row by row over the grid
};

struct VrlTuningParam {
    int64_t use_outer_param;   // 0: the values are worked out for each burst
    int32_t bright_ness;
    int32_t curve_shadow;
    int32_t curve_mid;
    int32_t curve_highlight;
    int32_t curve_contrast;
    int32_t tone_contrast;
    int32_t tone_length;
    int32_t ai_intensity;
    int32_t ai_portrait_intensity;
    int32_t sharpness;
    int32_t fEVBase;           // hundredths
    int32_t lPortraitBright;
};

// What the tuning comes to for the burst at hand.
struct effect_param {
    int32_t bright_ness;
    int32_t curve_shadow;
    int32_t curve_mid;
    int32_t curve_highlight;
    int32_t curve_contrast;
    int32_t tone_contrast;
    int32_t tone_length;
    int32_t ai_intensity;
    int32_t ai_portrait_intensity;
    int32_t noise_backfill;
    int32_t mf_noisevar;
    int32_t mf_difftor;
    int32_t sharpness;
    float sn_scale;
    float fEVBase;
    int32_t lPortraitBright;
    int32_t lSaturation;
};

// How the night pipeline is set up, and what it is told of the burst.
struct TenebraInitParam {
    int32_t loglevel;
    int32_t ai_workmode;       // 0 no AI denoise, 1 on the worker thread, 2 on the output's noise
    int32_t ai_model_index[2]; // a negative first one skips the network
    int32_t reserved[18];
    int64_t enable_hvx;
    int64_t enable_bpc;
    int64_t enable_inputgic;
    int32_t use_hta;
    int64_t reserved2;
    int32_t camerastate;       // 1 tripod, 3 linear fusion, else demosaic fusion
    int32_t cameramode;
    int32_t width, height;
    int32_t platform;
    const char* dumppath;
    VrlTuningParam tuning;
    faceInfo faces;
    _tag_NOR_LenshadingTable lsc;
    int32_t frame_flag[VRL_MAX_FRAMES];
    __tag_rect croprect;       // what is valid in every frame; all zero: not narrowed yet
    int32_t ref_idx;
    int32_t scenemode;
};
