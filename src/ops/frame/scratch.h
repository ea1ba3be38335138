// Memory for one run of a layer on the CPU.
//
//     Scratch scratch(net, state.scratch, state.scratch_size, bytes);       // from the workspace; throws nothing
//     if (!scratch.data) return tarn_no_room;
//
// A state that nobody planned, as in old models, is served from the heap.
#pragma once
#include "engine/net_block.h"

namespace ops {
// Blocks of the heap, aligned to 16 bytes.
void* tarn_aligned_malloc(size_t size);
void tarn_aligned_free(void* block);

// One block of a region: it takes 16 bytes more than it gives. Without a region, the heap.
void* tarn_scratch_alloc(size_t size, int32_t* available, uint64_t* region);
void tarn_scratch_free(void* block, uint64_t region);

struct Scratch {
    Scratch(TarnNet* net, uint32_t offset, uint32_t size, size_t bytes) : region(size ? net->workspace + offset : 0) {
        int32_t available = int32_t(size);
        data = static_cast<std::byte*>(tarn_scratch_alloc(bytes, &available, &region));
    }
    Scratch(const Scratch&) = delete;
    ~Scratch() { tarn_scratch_free(data, region); }

    uint64_t region;
    std::byte* data;
};
}
