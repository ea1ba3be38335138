// Merges a burst of RAW frames into one clean frame. What moved stays as the reference shows it.
//
//     HDRPHandle* handle = nullptr;
//     int status = QHDRP_HDRPLUS_Init(nullptr, QHDRP_conv_standard, &handle);
//     QHDRP_SetParams(handle, params);
//     QHDRP_ProcessFrames_MT(handle, frames, {.given = 0}, align_to);       // how the frames lie against frame 0
//     status = QHDRP_RunHighDynamicRangePlusImage(handle, frames, {}, noise, run, &output, nullptr, &valid);
//     QHDRP_HDRPLUS_Uninit(handle);
//
// Frames are all of one size and format, with even sides. Those to be merged are Bayer frames of 10, 12 or 14 bits.
// A handle serves one burst and one thread. Statuses: 0 done, 2 bad argument, 3 another pixel format, 4 out of memory,
// 8193 a thread didn't start, −999 the region worker failed.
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
    float ispGain;           // the merge applies it, except in staged mode
    float extraGain = 1;     // another one, which only the noise knows of
};

// convMode picks the curve of the tone mapping. Every value but the soft one picks the standard curve.
constexpr uint32_t QHDRP_conv_standard = 4098, QHDRP_conv_soft = 257;

constexpr int QHDRP_single_pass = 0, QHDRP_staged = 1;   // thread modes
constexpr int QHDRP_region_worker_failed = -999;

// Which frame the others are merged onto.
struct QHDRP_Reference {
    int given = 0;           // always that of a frame: it stands when the choice fails
    bool sharpest = false;   // instead, the sharpest
    int candidates = 3;      // of the first so many
};

struct QHDRP_FaceList {
    int32_t faceCount;
    const __tag_rect* faceRects;   // px of the frames; they may reach beyond them
};

struct QHDRP_RunParams {
    // For the tone mapping alone; 0: none.
    int32_t toneHighlight = 0;     // percent; lifts what is bright already
    int32_t toneBlackLift = 0;     // tones of 1023 that become black
    int32_t toneGamma = 0;         // percent; lifts mid tones
    int32_t toneWhiteCut = 0;      // percent of the range that become white
    int32_t toneContrast = 0;      // not the caller's to choose: the tone mapping sets it to 20
    float strength = 0;            // not negative; 1.0 … 1.5: how soon places where frames differ borrow from others
    const QHDRP_FaceList* faceList = nullptr;   // what the tone mapping makes brighter still
    int32_t DiffTor = 0;           // differences, of 255 levels, that are only noise
    bool extraWorker = false;      // a ninth thread, the region worker, merges the middle; the result is the same
};

struct QHDRP_Switches {
    // The last frame is a brighter one, and not the reference. Frames are NV21 (2050) of at least 16 x 16 then, and
    // none are merged: the output is frame 0 with that one's light and colours, and `small` stays as it is. Of Bayer
    // frames all but the last are merged, and the answer is 3.
    bool extra_frame = false;
    // Shadows and faces of the merged frame get brighter. Frames are at least 32 x 24.
    bool tone_mapping = false;
};

// How a gray image lies against the reference's: places of both, in pixels, and what of the reference stays covered.
struct GrayAlignment {
    Homography transform;
    __tag_rect valid;
    int points;              // of both images that it was found by
};
// Aligns one frame, whose brightness it may adapt to the reference; nothing when they don't match. Called from several
// threads at once, each with its own frame.
using AlignGray = std::function<std::optional<GrayAlignment>(Out8 gray, int frame)>;
// Prepares that for a reference and the number of frames. No function: no memory.
using AlignGrayTo = std::function<AlignGray(In8 reference, int frames)>;

int QHDRP_HDRPLUS_Init(MemMgrHandle memory, uint32_t convMode, HDRPHandle** handle);
int QHDRP_SetParams(HDRPHandle* handle, const QHDRP_Params& params);

// In staged mode a frame counts more where it is sharper than the reference, and less where it is blurred. The gains
// take the place of DiffTor, and the ISP gain is not applied. Every other mode is the single pass.
int QHDRP_SetThreadMode(HDRPHandle* handle, int mode);

// At most 16 frames, Bayer or YUV (1281, 1537, 1539, 2049 … 2051). A frame that can't be aligned, and every frame
// after a failure, is taken as it lies.
int QHDRP_ProcessFrames_MT(HDRPHandle* handle, std::span<const KVIMOFFSCREEN> frames, const QHDRP_Reference& reference,
                           const AlignGrayTo& align_to);

// At most 20 frames. The output has their format and size; valid receives what all frames cover. small, a quarter as
// wide and high, receives how much the other frames counted, 0 … 255; null: nobody asks.
int QHDRP_RunHighDynamicRangePlusImage(HDRPHandle* handle, std::span<const KVIMOFFSCREEN> frames,
                                       QHDRP_Switches switches, uint32_t noise, QHDRP_RunParams& run,
                                       KVIMOFFSCREEN* output, KVIMOFFSCREEN* small, __tag_rect* valid);

// No thread and no working image outlives the call that needs it, so these two find nothing to do.
int QHDRP_StopThreads(HDRPHandle* handle);        // 5: none was started
int QHDRP_FreeRegistration(HDRPHandle* handle);   // 0

int QHDRP_HDRPLUS_Uninit(HDRPHandle* handle);     // 4 without a handle
