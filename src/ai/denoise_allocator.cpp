/*
 * Provides the two equally large buffers that a neural runtime reads and writes, through an
 * allocator whose kind decides whether it does anything. NpuSlots owns all three: it creates the
 * allocator before the buffers, and gives the buffers back through it before destroying it.
 */
#include "ai/denoise_allocator.h"

#include <new>

#include "common/check.h"
#include "platform/memory.h"
#include "platform/pages.h"

int AIDenoise_BufAllocatorCreate(AIDenoiseBufAllocator** allocator) {
    *allocator = new (std::nothrow) AIDenoiseBufAllocator;
    return *allocator ? ok : no_memory;
}

int AIDenoise_BufAlloc(AIDenoiseBufAllocator* allocator, size_t bytes, void** buffer, uint32_t* handle) {
    if (allocator->kind != allocator->heap) return ok;
    *handle = 0;
    *buffer = MMemAlloc(nullptr, bytes);
    if (!*buffer) return no_memory;
    prefer_large_pages(*buffer, bytes);
    return ok;
}

int AIDenoise_BufFree(AIDenoiseBufAllocator* allocator, size_t, void* buffer, uint32_t) {
    if (allocator->kind == allocator->heap) MMemFree(nullptr, buffer);
    return ok;
}

void AIDenoise_BufAllocatorDestroy(AIDenoiseBufAllocator* allocator) { delete allocator; }

// Delegates, so that the destructor gives back what there is when a later step throws.
NpuSlots::NpuSlots(size_t words) : NpuSlots() {
    bytes_ = words * sizeof(uint16_t);
    require(AIDenoise_BufAllocatorCreate(&allocator_) == ok, no_memory);
    for (auto& [data, handle] : buffers_)
        require(AIDenoise_BufAlloc(allocator_, bytes_, &data, &handle) == ok, no_memory);
}

NpuSlots::~NpuSlots() {
    // The buffers start out as null, so one that was never allocated is skipped; deleting a null
    // allocator does nothing either.
    for (const auto& [data, handle] : buffers_)
        if (data) AIDenoise_BufFree(allocator_, bytes_, data, handle);
    AIDenoise_BufAllocatorDestroy(allocator_);
}
