// The Vulkan back end's plan of a net: a pool of device memory that tensors share when they never live at once.
//
//     tarn_tensor_pool_acquire(net, net->net_state, tensor);             // sets its slot, from 1 on
//     tarn_tensor_pool_release(net, net->net_state, tensor.slot - 1);    // after its last reader
//
// Planning needs no device. The memory is made when the net is prepared; it may be larger than a tensor that uses it,
// and holds what others have left there.
#pragma once
#include "engine/registry.h"
#include "engine/vulkan/size.h"

struct TarnVkMemory;

#pragma pack(push, 1)
struct TarnVkNetState {
    Word record;
    TarnArenaVector pool;             // places of the records below
};
struct TarnVkPooled {
    TarnVkMemory* memory;
    uint32_t w, h, c, n;              // the most that any of its tensors has, like d
    uint32_t in_use;
    uint32_t d;
    TarnDataType type;

    TarnVkSize texels() const { return {w, h, capped_product(n, vk_blocks(c), d ? d : 1)}; }
};
#pragma pack(pop)
static_assert(sizeof(TarnVkNetState) == 16 && sizeof(TarnVkPooled) == 36);

extern const TarnNetStateRecord vk_net_state;
void tarn_vk_net_state_init(TarnNet* net, void* state);

int tarn_tensor_pool_acquire(TarnNet* net, uint32_t net_state, TarnTensor& tensor);       // 1: the block is full
void tarn_tensor_pool_release(TarnNet* net, uint32_t net_state, uint32_t index);

TarnVkPooled* vk_pooled(TarnNet* net, uint32_t index);    // null: the pool has no such record
TarnVkPooled vk_needs_of(const TarnTensor& tensor);       // a record that would just hold it

// A recording may run at any time, and again: it mustn't count on the layout that an earlier one has left an image in.
void vk_pool_forget_layouts(TarnNet* net);
