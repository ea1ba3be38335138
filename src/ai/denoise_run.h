// One frame on its way through the denoise network: what the roads through the GPU and the neural runtime share.
#pragma once
#include <atomic>
#include <mutex>

#include "ai/denoise_handle.h"
#include "common/view.h"

struct DenoiseRun {
    AIDenoiseHandle& handle;
    AIDenoiseHandle::Burst& burst;
    const AIDenoiseParam& param;
    Out16 working;               // the frame in its own order of colours, at least one tile large
    AIDenoiseBayer family;       // the order that the network sees
    std::array<float, 4> gains;  // for the samples of the network's cell
    VrlCancelCallback cancel_callback;
    void* cancel_user_data;

    std::atomic<int> status = ok;
    std::mutex asking{};         // callers expect two threads in their callback at most, the driver's included

    bool goes_on();              // before each tile: false once the run has failed, or the caller cancels it
    void fail(int failure);      // the first status stays
};

// The roads. Each denoises the working image, or leaves it as it was and the reason in the run's status.
void denoise_on_gpu(DenoiseRun& run);
void denoise_on_npu(DenoiseRun& run);   // in split mode with the GPU net beside it

// What has to be reversed so that the colours of one order lie as in another.
struct BayerFlip {
    BayerFlip(int order, int target);
    bool rows, columns;
};

// Turns a frame so that its colours lie as in another order. The same call turns it back.
void AIDenoise_FlipBayer(In16 source, Out16 destination, int order, int target);

// Tells the GPU net of a tile's four planes of floats on the host. Without input and output it works on what lies in
// its tensors. Only some models take a second input.
int AIDenoise_SetNetIO(TarnNet* net, int tile_height, int tile_width, int model, float* second_input, float* input,
                       float* output);
// The engine's status, which is logged.
int run_gpu_net(TarnNet* net);
