/*
 * Hands out blocks aligned to 16 bytes, from a region or from the heap; a heap block keeps the
 * address that MMemAlloc gave just before it.
 */
#include "ops/frame/scratch.h"

#include <cstring>

#include "platform/memory.h"

namespace ops {
void* tarn_aligned_malloc(size_t size) {
    if (size > SIZE_MAX - 24) return nullptr;
    void* const memory = MMemAlloc(nullptr, size + 24);
    if (!memory) return nullptr;
    // Leaves at least 8 bytes in front for that address: memory at 1000 gives a block at 1008,
    // memory at 1008 one at 1024.
    std::byte* const block = reinterpret_cast<std::byte*>((reinterpret_cast<uint64_t>(memory) + 23) / 16 * 16);
    std::memcpy(block - sizeof memory, &memory, sizeof memory);      // the way back
    return block;
}

void tarn_aligned_free(void* block) {
    if (!block) return;
    void* memory;
    std::memcpy(&memory, static_cast<std::byte*>(block) - sizeof memory, sizeof memory);
    MMemFree(nullptr, memory);
}

void* tarn_scratch_alloc(size_t size, int32_t* available, uint64_t* region) {
    // The plain comparison with size comes first, so that size + 16 can't wrap.
    if (*region && *available >= 0 && size <= size_t(*available) && size + 16 <= size_t(*available)) {
        *available -= int32_t(size + 16);
        return reinterpret_cast<void*>((*region + 15) / 16 * 16);
    }
    return *available || *region ? nullptr : tarn_aligned_malloc(size);
}

void tarn_scratch_free(void* block, uint64_t region) {
    // Pass the region as it was after the allocation: it alone tells a heap block from one that
    // needs no freeing.
    if (!region) tarn_aligned_free(block);
}
}
