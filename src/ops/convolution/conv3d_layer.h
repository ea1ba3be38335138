// The layer of a volume's convolution, as models store it.
#pragma once
#include "engine/net_block.h"

namespace ops {
#pragma pack(push, 1)
struct Conv3dLayer {
    TarnLayer head;
    uint32_t reserved = 0;
    uint32_t pad_type = 0;                    // 0 and 3: pads as stored, 1: the output covers the input, 2: none
    float pad_value = 0;                      // 8-bit data: the word's low byte
    uint32_t pad_mode = 0;                    // GPU: BorderMode; CPU: 0 constant, 1 replicate, 2 reflect, 3 symmetric
    int32_t group = 1;
    int32_t num_output = 1;
    int32_t kernel_d = 0, kernel_h = 1, kernel_w = 1;
    int32_t stride_d = 0, stride_h = 1, stride_w = 1;
    int32_t dilation_d = 0, dilation_h = 1, dilation_w = 1;
    int32_t pad_h_begin = 0, pad_w_begin = 0, pad_d_begin = 0;
    int32_t pad_h_end = 0, pad_w_end = 0, pad_d_end = 0;
    uint32_t bias_term = 0;
    uint32_t reserved2[4] = {1};
    int32_t int8_multiplier = 0;
    uint8_t reserved3[3] = {};
    uint8_t int8_shift = 0;
    uint32_t reserved4[3] = {};
    uint32_t activation = 0;                  // Act
    uint32_t reserved5[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(Conv3dLayer) == 192 && offsetof(Conv3dLayer, int8_shift) == 143 &&
              offsetof(Conv3dLayer, activation) == 156);

extern const struct ClRecord cl_kernel_conv3d, cl_kernel_conv3d_winograd;
extern const struct VulkanKernel vk_kernel_conv3d;
}
