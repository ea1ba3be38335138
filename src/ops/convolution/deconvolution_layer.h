// A deconvolution's layer, as models store it.
#pragma once
#include "engine/net_block.h"

namespace ops {
#pragma pack(push, 1)
// The packing keeps each field right behind the one before it. Without it the compiler would move
// shift to a multiple of four, and every later field would sit in the wrong place.
struct DeconvolutionLayer {
    TarnLayer head;
    uint32_t reserved = 0;
    uint32_t pad_type = 0;            // PadMode; 3 is 0 again
    float pad_value = 0;
    uint32_t pad_kind = 0;
    int32_t group = 1, num_output = 1;
    int32_t kernel_h = 1, kernel_w = 1, stride_h = 1, stride_w = 1, dilation_h = 1, dilation_w = 1;
    int32_t pad_top = 0, pad_left = 0, pad_bottom = 0, pad_right = 0;      // taken off the whole result
    uint32_t bias_term = 0;
    uint8_t reserved2[12] = {};
    int32_t multiplier = 0;           // 8-bit data
    uint8_t reserved3[3] = {};
    int32_t shift = 0;
    uint8_t reserved4[12] = {};
    uint32_t activation = 0;
    // What counts is the difference from the pads above: a pad_bottom of 1 with an out_pad_bottom
    // of 1 cuts off no row.
    uint8_t out_pad_top = 0, out_pad_left = 0, out_pad_bottom = 0, out_pad_right = 0;      // added again
    uint8_t reserved5[28] = {};
};
#pragma pack(pop)
// After multiplier come its 4 bytes and 3 reserved ones: 112 + 4 + 3 = 119.
static_assert(sizeof(DeconvolutionLayer) == 171 && offsetof(DeconvolutionLayer, multiplier) == 112 &&
              offsetof(DeconvolutionLayer, shift) == 119);
static_assert(offsetof(DeconvolutionLayer, activation) == 135 && offsetof(DeconvolutionLayer, out_pad_top) == 139);

extern const struct ClRecord cl_kernel_deconvolution;
extern const struct VulkanKernel vk_kernel_deconvolution, vk_kernel_deconvolution_quant;
}
