// The OpenCL back end's plan of a net: a pool of buffers, which tensors that never live at once share.
//
// A tensor names a slot, and the slot a buffer. What a layer needs between its kernels names the buffer itself.
//
//     ClPoolPlan pool;                                   // while a net is built
//     uint32_t buffer = pool.acquire(tensor);
//     tensor.slot = pool.add_slot(buffer);
//     pool.release(buffer);                              // after its last reader
//     net->net_state = pool.store(net);
#pragma once
#include <vector>

#include "engine/registry.h"

class GpuMemory;

#pragma pack(push, 1)
struct TarnClNetState {
    Word record;
    TarnArenaVector slots;     // of TarnClSlot
    TarnArenaVector pool;      // of TarnClScratch
};
struct TarnClSlot {
    uint32_t buffer;           // its number in the pool
    uint32_t reserved;
};
struct TarnClScratch {
    uint64_t reserved;
    TarnTensor tensor;         // layout, type, three extents, and the memory while the net is prepared
};
#pragma pack(pop)
static_assert(sizeof(TarnClNetState) == 28 && sizeof(TarnClScratch) == 120);

extern const TarnNetStateRecord tarn_cl_net_state;

uint32_t tarn_cl_pool_size(TarnNet* net);
// The memory of a buffer of the pool; null for −1, and for any other that isn't there.
GpuMemory* tarn_tensor_backend_mem(TarnNet* net, int32_t buffer);

class ClPoolPlan {
public:
    // By the tensor's type and its first three extents.
    uint32_t acquire(const TarnTensor& tensor);
    void release(uint32_t buffer) { buffers[buffer].in_use = false; }
    uint32_t add_slot(uint32_t buffer);
    uint32_t buffer_of(uint32_t slot) const { return slots[slot - 1]; }
    uint32_t store(TarnNet* net) const;        // the net's state; 0: the block is full

private:
    struct Buffer {
        TarnTensor largest;                    // of those that it holds
        bool in_use;
    };
    std::vector<Buffer> buffers;
    std::vector<uint32_t> slots;
};
