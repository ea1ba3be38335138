// Merges a burst of RAW frames into one clean frame. What moved stays as the reference shows it.
//
//     HDRPHandle* handle = nullptr;
//     int status = QHDRP_HDRPLUS_Init(nullptr, &handle);
//     QHDRP_SetParams(handle, params);
//     QHDRP_ProcessFrames_MT(handle, frames, 0, align_to);       // how the frames lie against frame 0
//     status = QHDRP_RunHighDynamicRangePlusImage(handle, frames, noise, run, &output, nullptr, &valid);
//     QHDRP_HDRPLUS_Uninit(handle);
//
// Frames are 10, 12 or 14 bits and all of one size. A handle serves one burst and one thread. Statuses: 0 done,
// 2 bad argument, 3 another pixel format, 4 out of memory, 8193 a thread didn't start.
#pragma once
#include <functional>
#include <optional>
#include <span>

#include "common/homography.h"
#include "common/view.h"
#include "norvale_vrl.h"
#include "platform/memory.h"

struct HDRPHandle;

// How the burst was taken, by its reference frame.
struct QHDRP_Params {
    int32_t blackLevel[4];   // R, Gr, Gb, B, at the frames' bit depth
    float wbGain[4];         // of each site of the Bayer cell; greens have 1.0
    float sensorGain;
    float ispGain;           // the merge applies it
    float extraGain = 1;     // another one, which only the noise knows of
};

struct QHDRP_RunParams {
    float strength;          // 1.0 … 1.5: how soon places where frames differ borrow from their neighbours
    int32_t DiffTor;         // differences, of 255 levels, that are only noise
};

// How a gray image lies against the reference's: places of both, in pixels, and what of the reference stays covered.
struct GrayAlignment {
    Homography transform;
    __tag_rect valid;
};
// Aligns one frame, whose brightness it may adapt to the reference; nothing when they don't match. Called from several
// threads at once, each with its own frame.
using AlignGray = std::function<std::optional<GrayAlignment>(Out8 gray, int frame)>;
// Prepares that for a reference and the number of frames. No function: no memory.
using AlignGrayTo = std::function<AlignGray(In8 reference, int frames)>;

int QHDRP_HDRPLUS_Init(MemMgrHandle memory, HDRPHandle** handle);
int QHDRP_SetParams(HDRPHandle* handle, const QHDRP_Params& params);

// At most 16 frames. A frame that can't be aligned, and every frame after a failure, is taken as it lies.
int QHDRP_ProcessFrames_MT(HDRPHandle* handle, std::span<const KVIMOFFSCREEN> frames, int reference, const AlignGrayTo& align_to);

// At most 20 frames. The output has their format and size; valid receives what all frames cover. small, a quarter as
// wide and high, receives how much the other frames counted, 0 … 255; null: nobody asks.
int QHDRP_RunHighDynamicRangePlusImage(HDRPHandle* handle, std::span<const KVIMOFFSCREEN> frames, uint32_t noise,
                                       const QHDRP_RunParams& run, KVIMOFFSCREEN* output, KVIMOFFSCREEN* small, __tag_rect* valid);

int QHDRP_HDRPLUS_Uninit(HDRPHandle* handle);   // 4 without a handle
