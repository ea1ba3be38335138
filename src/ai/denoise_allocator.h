// The memory that a neural unit reads and writes.
//
//     const NpuSlots slots(words);               // throws Fault(no_memory)
//     run(slots.input(), slots.output());
#pragma once
#include <cstddef>
#include <cstdint>

struct AIDenoiseBufAllocator {
    static constexpr uint32_t heap = 0;
    uint32_t kind = heap;                         // one of another kind does nothing
};

// Each answers 0, or 4 for want of memory. The heap has no use for a buffer's handle.
int AIDenoise_BufAllocatorCreate(AIDenoiseBufAllocator** allocator);
int AIDenoise_BufAlloc(AIDenoiseBufAllocator* allocator, size_t bytes, void** buffer, uint32_t* handle);
int AIDenoise_BufFree(AIDenoiseBufAllocator* allocator, size_t bytes, void* buffer, uint32_t handle);
void AIDenoise_BufAllocatorDestroy(AIDenoiseBufAllocator* allocator);

// Two buffers of one size, with the allocator that they come from.
class NpuSlots {
public:
    explicit NpuSlots(size_t words);
    NpuSlots(const NpuSlots&) = delete;
    ~NpuSlots();

    uint16_t* input() const { return static_cast<uint16_t*>(buffers_[0].data); }
    uint16_t* output() const { return static_cast<uint16_t*>(buffers_[1].data); }

private:
    NpuSlots() = default;

    AIDenoiseBufAllocator* allocator_ = nullptr;
    size_t bytes_ = 0;
    struct { void* data; uint32_t handle; } buffers_[2] = {};
};
