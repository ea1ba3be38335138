// Memory for one run of a layer on the CPU.
//
//     Scratch scratch(net, state.scratch, state.scratch_size, bytes);       // from the workspace; throws nothing
//     if (!scratch.data) return tarn_no_room;
//
// The heap serves states that nobody has planned, and those whose share is too small: another planner's kernels may
// need less than ours, and a layer's input may grow.
#pragma once
#include <algorithm>

#include "engine/net_block.h"

namespace ops {
// Blocks of the heap, aligned to 16 bytes.
void* tarn_aligned_malloc(size_t size);
void tarn_aligned_free(void* block);

// One block of a region: it takes 16 bytes more than it gives. Without a region, the heap.
void* tarn_scratch_alloc(size_t size, int32_t* available, uint64_t* region);
void tarn_scratch_free(void* block, uint64_t region);

struct Scratch {
    Scratch(TarnNet* net, uint32_t offset, uint32_t size, size_t bytes) {
        if (bytes > most) return;
        const bool fits = bytes + 16 <= size;
        int32_t available = fits ? int32_t(std::min(size, most)) : 0;
        if (fits) region = net->workspace + offset;
        data = static_cast<std::byte*>(tarn_scratch_alloc(bytes, &available, &region));
    }
    Scratch(const Scratch&) = delete;
    ~Scratch() { tarn_scratch_free(data, region); }

    static constexpr uint32_t most = INT32_MAX - 16;      // bytes; what a damaged layer asks for may be without end
    uint64_t region = 0;                                  // 0: the heap
    std::byte* data = nullptr;
};
}
