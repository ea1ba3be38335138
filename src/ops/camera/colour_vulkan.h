// Between 4:2:0 images and colour planes on Vulkan. An image is one tensor, with a texel for each pixel.
#pragma once
#include "ops/frame/vulkan/kernel.h"

namespace ops {
extern const VulkanKernel vk_kernel_nv21_to_rgb, vk_kernel_nv21_to_rgb_quant, vk_kernel_I420_to_rgb;
extern const VulkanKernel vk_kernel_rgb_to_nv21, vk_kernel_rgb_to_nv21_quant, vk_kernel_rgb_to_I420;
}
