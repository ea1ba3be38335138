// What stands behind a handle: the working buffer, the pipeline over it, and the burst that is being added.
#pragma once
#include "common/buffer.h"
#include "common/records.h"
#include "dkr/tenebra.h"

// An anonymous mapping, which takes memory only where it is written to.
class WorkBuffer {
public:
    WorkBuffer() = default;
    explicit WorkBuffer(size_t size);          // throws Fault(no_memory)
    WorkBuffer(WorkBuffer&& other) noexcept { swap(other); }
    WorkBuffer& operator=(WorkBuffer&& other) noexcept {
        WorkBuffer(std::move(other)).swap(*this);
        return *this;
    }
    ~WorkBuffer();

    void* data() const { return data_; }
    size_t size() const { return size_; }

private:
    void swap(WorkBuffer& other) {
        std::swap(data_, other.data_);
        std::swap(size_, other.size_);
    }
    void* data_ = nullptr;
    size_t size_ = 0;
};

struct VrlContext {
    int32_t camera_mode = 0;
    int32_t camera_state = state_hand_held;
    int32_t width = 0, height = 0;
    int32_t platform = 0;
    WorkBuffer work_buffer;                    // none for camera modes below 1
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
    void end_burst();                          // forgets its frames, which are the caller's

    static void* operator new(size_t size) {
        void* const block = MMemAlloc(nullptr, size);
        require(block, no_memory);
        return block;
    }
    static void operator delete(void* block) { MMemFree(nullptr, block); }
};

// Sensors that deliver 8 rows more than the picture has: those rows are left out.
int32_t picture_height(int32_t width, int32_t height);
