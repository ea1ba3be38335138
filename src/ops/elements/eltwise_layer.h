// The layer that combines tensors element by element, as models store it.
#pragma once
#include "engine/registry.h"

namespace ops {
#pragma pack(push, 1)
struct EltwiseLayer {
    TarnLayer head;
    uint32_t operation = 1;           // Combine; 3 is a product too, 4 and 5 aren't for the CPU
    int32_t coefficients[8] = {};     // of 8-bit inputs, and
    uint32_t reserved[2] = {};
    int32_t shift = 22;               // the shift after them
    uint32_t activation = 0;
    uint32_t reserved2[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(EltwiseLayer) == 116 && offsetof(EltwiseLayer, shift) == 76);

extern const TarnKernelRecord cpu_kernel_eltwise, cpu_kernel_eltwise_5d;
extern const struct ClRecord cl_kernel_eltwise;
extern const struct VulkanKernel vk_kernel_eltwise, vk_kernel_eltwise_quant;
}
