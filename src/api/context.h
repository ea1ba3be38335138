// What stands behind a handle: the working buffer, the pipeline over it, and the burst that is being added.
#pragma once
#include "common/buffer.h"
#include "common/mapping.h"
#include "common/records.h"
#include "dkr/tenebra.h"

struct VrlContext {
    int32_t camera_mode = 0;
    int32_t camera_state = state_hand_held;
    int32_t width = 0, height = 0;
    int32_t platform = 0;
    Mapping work_buffer;                       // none for camera modes below 1
    MemMgrHandle mem_mgr = nullptr;            // over the working buffer, while the pipeline stands
    TenebraState* pipeline = nullptr;
    VrlInputImages input_images = {};
    VrlInputInfo frame_infos[VRL_MAX_FRAMES] = {};
    bool added[VRL_MAX_FRAMES] = {};
    Buffer<uint16_t> copies[VRL_MAX_FRAMES];   // packed samples, of frames that aren't used where the caller has them
    bool hard_copy = false;                    // copies every frame, and the output
    bool initialized = false;                  // the pipeline has been set up once
    TenebraInitParam init_param = {};

    ~VrlContext() { release_pipeline(); }
    int release_pipeline();
    // Forgets its frames, which are the caller's. The working buffer holds nothing then, and gives its memory back.
    void end_burst();

    static void* operator new(size_t size) {
        void* const block = MMemAlloc(nullptr, size);
        require(block, no_memory);
        return block;
    }
    static void operator delete(void* block) { MMemFree(nullptr, block); }
};

// Sensors that deliver 8 rows more than the picture has: those rows are left out.
int32_t picture_height(int32_t width, int32_t height);
