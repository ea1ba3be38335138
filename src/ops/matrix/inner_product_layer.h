// An inner product's layer, as models store it.
#pragma once
#include "engine/net_block.h"

namespace ops {
#pragma pack(push, 1)
struct InnerProductLayer {
    TarnLayer head;
    int32_t multiplier = 0, shift = 0;        // 8-bit data
    int32_t num_output = 1;                   // of a row
    uint32_t has_bias = 0;
    uint32_t reserved = 1;
    int32_t out_c = 1, out_h = 1, out_w = 1;   // of a whole item
    uint32_t activation = 0;                  // Act
    int32_t row_width = 0;                    // an input of this width is taken row by row
    uint32_t reserved2[6] = {};
};
#pragma pack(pop)
static_assert(sizeof(InnerProductLayer) == 96 && offsetof(InnerProductLayer, activation) == 64);

extern const struct VulkanKernel vk_kernel_innerproduct, vk_kernel_innerproduct_quant;
}
