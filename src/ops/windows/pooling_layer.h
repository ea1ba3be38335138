// A pooling layer, as models store it.
#pragma once
#include "engine/registry.h"

namespace ops {
#pragma pack(push, 1)
struct PoolingLayer {
    TarnLayer head;
    uint32_t pad_mode = 0;   // 0: rounds up, but no window starts in the end pad; 1: see pad_type; 2 … 4: see ceiling
    uint32_t pad_type = 0;            // 0 and 3: pads as stored, 1: the output covers the input, 2: none
    float pad_value = 0;              // 8-bit data: the word's low byte
    uint32_t reserved = 0;
    int32_t window_h = 1, window_w = 1, stride_h = 1, stride_w = 1;
    int32_t pad_top = 0, pad_left = 0, pad_bottom = 0, pad_right = 0;
    uint32_t global = 0;              // the window is the whole plane
    uint32_t method = 0;              // PoolKind
    uint32_t ceiling = 0;
    uint32_t stored_pads = 0;         // means are over samples of the input alone
    uint32_t reserved2[6] = {};
};
#pragma pack(pop)
static_assert(sizeof(PoolingLayer) == 120 && offsetof(PoolingLayer, window_h) == 48 &&
              offsetof(PoolingLayer, stored_pads) == 92);

// Pads that the windows reach into, and how far a mean counts them.
struct PoolPads {
    int left, right, top, bottom;
    int border_left, border_right, border_top, border_bottom;
};
PoolPads tarn_pooling_effective_pads(TarnNet* net, uint32_t layer);        // for its present shapes

extern const TarnKernelRecord cpu_kernel_pooling;
extern const struct ClRecord cl_kernel_pooling;
extern const struct VulkanKernel vk_kernel_pooling, vk_kernel_pooling_quant;
}
