// Copies on the device, outside a net's run: recorded, submitted and waited for at once.
//
//     tarn_vk_net_transfer_begin(record);
//     tarn_vk_cmd_copy_buffer_to_image(staging, image, extent, record);
//     VkResult result = tarn_vk_net_transfer_submit_wait(record);
#pragma once
#include "engine/vulkan/memory.h"

VkResult tarn_vk_net_transfer_begin(uint32_t record);
VkResult tarn_vk_net_transfer_submit_wait(uint32_t record);

void tarn_vk_cmd_copy_buffer(TarnVkMemory* to, TarnVkMemory* from, uint32_t bytes, uint32_t record);
// The buffer is dense. What the image held is lost; afterwards shaders can sample it.
void tarn_vk_cmd_copy_buffer_to_image(TarnVkMemory* buffer, TarnVkMemory* image, TarnVkSize extent, uint32_t record);
// Leaves the image in the layout that it had.
void tarn_vk_cmd_copy_image_to_buffer(TarnVkMemory* buffer, TarnVkMemory* image, TarnVkSize extent, uint32_t record);

// Records an image's way from the layout it has to another, and notes that.
void tarn_vk_cmd_change_layout(VkCommandBuffer commands, TarnVkMemory* image, VkImageLayout layout);
