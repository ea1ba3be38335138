// The CPU back end's plan of a net: where tensors and scratch lie in the workspace.
//
// While a net is built, a list of free extents hands out places, so that tensors that never live at once share them.
// The finished plan is a list of blocks; a tensor names its block.
//
//     uint32_t block = cpu_plan_block(net, bytes);       // 1-based; its tensor's slot
//     cpu_release_block(net, block, bytes);              // after its last reader
#pragma once
#include "engine/registry.h"

#pragma pack(push, 1)
struct TarnCpuNetState {
    Word record;
    uint32_t size;             // of all planned blocks, bytes
    uint32_t offset;           // of the net's share of the workspace, set when the net is prepared
    uint32_t planning;         // list of free extents; 0 once the plan is finished
    uint32_t blocks;           // vector of planned blocks, likewise
    TarnIndexList offsets;     // the finished plan: where each block lies
};
#pragma pack(pop)
static_assert(sizeof(TarnCpuNetState) == 28);

extern const TarnNetStateRecord cpu_net_state;
void tarn_cpu_net_state_init(TarnNet* net, void* state);

// Places count from 8, in steps of 16 bytes: with the workspace's stored address, less 8, they are aligned to 16.
uint32_t tarn_layer_scratch_alloc(TarnNet* net, uint32_t net_state, uint32_t size);
void tarn_layer_scratch_free(TarnNet* net, uint32_t net_state, uint32_t offset, uint32_t size);

// Whether the plan has room for so many bytes there. The oldest models count places from 0.
bool cpu_plan_has(TarnNet* net, uint32_t place, uint32_t size);
uint32_t cpu_plan_block(TarnNet* net, uint32_t size);      // 0: no memory
void cpu_release_block(TarnNet* net, uint32_t block, uint32_t size);

// The bytes that a tensor takes in its present shape. The operators define it, like the registry.
uint64_t tarn_tensor_bytes(const TarnTensor& tensor);
