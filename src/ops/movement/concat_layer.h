// The layer that joins tensors, as models store it.
#pragma once
#include "engine/net_block.h"

namespace ops {
constexpr uint32_t most_multipliers = 10;

#pragma pack(push, 1)
struct ConcatLayer {
    TarnLayer head;
    int32_t axis = dim_c;
    int32_t multipliers[most_multipliers] = {};      // of 8-bit inputs, and
    int32_t shift = 22;                              // the shift after them
    uint32_t activation = 0;
    uint32_t append_constant = 0;
    uint32_t constant_first = 0;                     // on OpenCL: the constant comes before the inputs
    uint32_t reserved[6] = {};
};
#pragma pack(pop)
static_assert(sizeof(ConcatLayer) == 116 && offsetof(ConcatLayer, activation) == 80);

// Of a layer that has an input, and an axis from 0 to 4: the Dimension that grows.
int joined_axis(TarnNet* net, uint32_t layer);
bool appends_constant(TarnNet* net, uint32_t layer);

extern const struct ClRecord cl_kernel_concat;
extern const struct VulkanKernel vk_kernel_concat, vk_kernel_concat_quant;
}
