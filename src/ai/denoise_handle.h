// What the AI denoise keeps: its networks from set-up to release, and the buffers of a burst.
#pragma once
#include <array>
#include <optional>

#include "ai/ai.h"
#include "ai/denoise_allocator.h"
#include "ai/denoise_tiles.h"
#include "ai/npu_client.h"
#include "ai/ocl/ocl.h"
#include "common/buffer.h"
#include "common/task_pool.h"
#include "engine/engine_model.h"

struct AIDenoiseHandle {
    AIDenoiseHandle() = default;
    AIDenoiseHandle(const AIDenoiseHandle&) = delete;
    ~AIDenoiseHandle();

    int32_t model = 0;
    enum WorkMode { on_gpu, split, on_npu } work_mode = on_gpu;
    bool add_noise = false;

    EngineModel gpu_net;
    TaskPool* split_pool = nullptr;        // is to the GPU net what an instance's pool is to its network

    uint32_t instance_count = 0;
    TaskPool* pool = nullptr;              // a worker for each instance
    struct Instance {
        NPU_handle* network = nullptr;
        TaskPool* pool = nullptr;          // prepares the next tile and finishes the last one beside the network
    };
    std::array<Instance, 4> instances;

    struct Burst {
        Burst(int32_t height, int32_t width);

        int32_t height, width;             // of its frames
        DenoiseGrid grid;                  // of the frame as the network sees it: at least one tile large, red first
        Buffer<float> noise;               // one tile, in the gamma domain
        Buffer<float> strength;            // four planes of a tile, for a model that takes them

        std::optional<OclParam> ocl;       // the GPU road needs nothing of what follows

        Buffer<uint16_t> image;
        std::optional<NpuSlots> slots;     // two tiles for each instance
        int gpu_tiles = 0;                 // the last ones, in split mode
        Buffer<float> split_input, split_output;   // two tiles each
    };
    std::optional<Burst> burst;
};

// A place in the table of models for 0 … 64, else the model's own number.
int32_t AIDenoise_GetModelId(int32_t selector);
// AIDenoise_Init, with 1 to 4 instances of the neural runtime in place of the usual number. Any other answers 2.
int AIDenoise_InitNet(AIDenoiseHandle** handle, const AIDenoiseParam* param, uint32_t instances);
// The engine's status; 1: no memory. Replaces the net that there was.
int AIDenoise_CreateGpuNet(EngineModel::Bytes graph, EngineModel::Bytes weights, EngineModel& net);
// Begins a burst with its grid and the second input of a tile. 4: no memory.
int AIDenoise_InitTiles(MemMgrHandle manager, AIDenoiseHandle& handle, int32_t height, int32_t width);

// What one step of the output of a neural runtime stands for.
float output_scale(int model);
inline bool takes_strength_map(int model) { return model == 34513 || model == 34517; }
inline bool sees_green_first(int model) { return model == 3451 || model == 3364; }

constexpr const char* ai_denoise_tag = "Nor_AIDenoise_L2";   // in the phone's log
