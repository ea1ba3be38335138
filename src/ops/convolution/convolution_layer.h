// A convolution's layer, as models store it.
#pragma once
#include "engine/net_block.h"
#include "ops/frame/border_mode.h"

namespace ops {
#pragma pack(push, 1)
// Kernels read these fields in place, so the offsets are the format: packing leaves no gaps, and
// the reserved members keep later fields where they belong. New data has to come out of reserved
// bytes.
struct ConvolutionLayer {
    TarnLayer head;
    uint32_t reserved = 0;
    uint32_t pad_type = 0;            // PadMode; 3 is 0 again
    float pad_value = 0;
    BorderMode border_mode = BorderMode::constant;
    int32_t group = 1, num_output = 1;
    int32_t kernel_h = 1, kernel_w = 1, stride_h = 1, stride_w = 1, dilation_h = 1, dilation_w = 1;
    int32_t pad_top = 0, pad_left = 0, pad_bottom = 0, pad_right = 0;
    int32_t bias_term = 0;
    int32_t out_channel_blocks = 1;   // from here on for 8-bit data, but for the activation
    uint32_t reserved2[3] = {};
    int32_t out_multiplier = 0;
    uint8_t reserved3[3] = {};
    uint8_t out_shift = 0;
    uint32_t reserved4[3] = {};
    uint32_t activation = 0;
    int32_t per_channel = 0;
    uint32_t reserved5[7] = {};
};
#pragma pack(pop)
// From kernel_h at 56, six window fields and four pads of 4 bytes each take 40, which puts
// bias_term at 96.
static_assert(sizeof(ConvolutionLayer) == 172 && offsetof(ConvolutionLayer, kernel_h) == 56 &&
              offsetof(ConvolutionLayer, bias_term) == 96);
static_assert(offsetof(ConvolutionLayer, out_multiplier) == 116 && offsetof(ConvolutionLayer, out_shift) == 123 &&
              offsetof(ConvolutionLayer, activation) == 136);

// A const at namespace scope is private to its source file unless declared extern first, so the
// files that define these must include this header.
extern const struct ClRecord cl_kernel_convolution, cl_kernel_convolution_winograd, cl_kernel_convolution_oihw;
extern const struct VulkanKernel vk_kernel_convolution, vk_kernel_convolution_quant;
}
