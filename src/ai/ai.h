// The neural networks of the night pipeline: what the driver calls.
//
// The denoise network takes the noise out of a Bayer frame, in place. Its neural runtime is our own, on the processor,
// unless the build has brought a network for the phone's neural unit:
//
//     AIDenoiseParam param;
//     AIDenoise_GetDefaultParam(&param);
//     param.iModelindex = 3814;
//     param.iUse_hta = 2;
//     AIDenoise_Init(&handle, &param);                           // the network, once; release it even after a failure
//     AIDenoise_GPUPrePostInit(manager, handle, &param);         // the buffers, once for each burst of one frame size
//     AIDenoise_Process(handle, &param, samples, cancel, data);  // any number of frames
//     AIDenoise_GPUPrePostUninit(manager, handle, &param);
//     AIDenoise_Uninit(handle, &param);
//
// Model 33617 can also run on the GPU, with the same result but for half precision.
//
// A null handle stands for no network: every call bears it, answers 0, and changes nothing.
//
// The portrait segmentation, which finds the people in a picture, introduces itself in portrait/segmentation.h.
#pragma once
#include <cstdint>

#include "ai/portrait/segmentation.h"
#include "norvale_vrl.h"
#include "platform/memory.h"

struct AIDenoiseHandle;

// Colours of the top left cell. The second four are the orders of sensors whose colours cover 2 x 2 samples each.
enum AIDenoiseBayer : int32_t {
    ai_bggr, ai_rggb, ai_grbg, ai_gbrg, ai_quad_bggr, ai_quad_rggb, ai_quad_grbg, ai_quad_gbrg
};

struct AIDenoiseParam {
    uint32_t input_depth, output_depth;   // bits
    float total_gain;                     // of the frame; not used
    float red_gain, green_gain, blue_gain;   // white balance that the network is to see
    uint32_t reserved[4];
    int32_t height, width;
    int32_t iModelindex;                  // 0 … 64: a place in the table of models; else the model's own number
    int32_t iUse_hta;                     // 0: on the GPU; else in a neural runtime; 1: on both, where that can be
    int32_t bayer;                        // AIDenoiseBayer
    int32_t iAdd_noise;                   // not 0: a fine grain hides what the network has smoothed
    // For models 34513 and 34517: per cent for each cell of 2 x 2 samples. Rows are width / 2 apart, but at least 544.
    const uint8_t* strength_map;
};

const LibVersion* AIDenoise_GetVersion();
void AIDenoise_GetDefaultParam(AIDenoiseParam* param);

// 2: no such model; 4: no memory; 1001: the runtime is missing or refuses the network, threads can't be had, or the
// GPU can't run it.
int AIDenoise_Init(AIDenoiseHandle** handle, const AIDenoiseParam* param);
// 2: sides that are odd or not positive; 4: no memory; 5: no network; below 0: OpenCL has failed. After a failure
// there are no buffers.
int AIDenoise_GPUPrePostInit(MemMgrHandle manager, AIDenoiseHandle* handle, const AIDenoiseParam* param);

// Rows follow one another without a gap. Anything but 0 leaves the frame as it was: 2 for a frame of another size than
// the buffers, 5 without buffers, 6 when the callback cancelled, −1 when the neural runtime failed, else the status of
// OpenCL or of the engine. The callback is asked from threads of the library, one at a time.
int AIDenoise_Process(AIDenoiseHandle* handle, const AIDenoiseParam* param, uint16_t* frame,
                      VrlCancelCallback cancel_callback, void* cancel_user_data);
// Frees the buffers, even where it answers with OpenCL's error.
int AIDenoise_GPUPrePostUninit(MemMgrHandle manager, AIDenoiseHandle* handle, const AIDenoiseParam* param);
int AIDenoise_Uninit(AIDenoiseHandle* handle, const AIDenoiseParam* param);
