// A net's command buffers, with the commands that order and time the work in them.
//
//     tarn_vk_command_buffer_begin(record.transfer);
//     tarn_vk_cmd_image_barrier(record.transfer, image, VK_IMAGE_LAYOUT_UNDEFINED, VK_IMAGE_LAYOUT_GENERAL);
//     tarn_vk_command_buffer_end(record.transfer);
//
// A record is used by the one thread that drives its net.
#pragma once
#include <array>

#include "engine/vulkan/device.h"

struct TarnVkCmdRecord {
    VkCommandPool pool;
    VkCommandBuffer forward;          // the whole net: recorded once for its shapes, submitted by every run
    VkCommandBuffer transfer;         // whatever is recorded, submitted and waited for at once
    VkFence fence;
    uint32_t query_count;
    VkQueryPool queries;              // timestamps, in pairs; null where the device has none
    uint32_t timing_slots;            // pairs that pipelines have taken; pair 0 is for single measurements
};

// After a failure, what has been made is still in the record.
VkResult tarn_vk_cmd_record_create(const TarnVkDevice& device, TarnVkCmdRecord* record);
void tarn_vk_cmd_record_destroy(VkDevice device, TarnVkCmdRecord* record);
int tarn_vk_cmd_record_reset_queries(TarnVkCmdRecord* record, VkDevice device);      // no more timestamps after it

// Drops what the buffer held, also a recording that was never ended.
VkResult tarn_vk_command_buffer_begin(VkCommandBuffer commands);
// The host may read all that the commands have written, once it has waited for them.
VkResult tarn_vk_command_buffer_end(VkCommandBuffer commands);

// Whatever shaders and copies do to the object afterwards comes after all that they have done to it before.
void tarn_vk_cmd_pipeline_barrier(VkCommandBuffer commands, VkBuffer buffer, VkDeviceSize offset, VkDeviceSize size);
void tarn_vk_cmd_image_barrier(VkCommandBuffer commands, VkImage image, VkImageLayout from, VkImageLayout to);

VkResult tarn_vk_fence_create(VkDevice device, VkFence* fence);
VkResult tarn_vk_fence_reset(VkDevice device, uint32_t count, const VkFence* fences);

// These two do nothing for a null pool.
void tarn_vk_cmd_reset_query_pool(VkCommandBuffer commands, VkQueryPool pool, uint32_t first, uint32_t count);
void tarn_vk_cmd_write_timestamp(VkCommandBuffer commands, VkQueryPool pool, uint32_t query);
// Doesn't wait: the commands that wrote them must have run.
VkResult tarn_vk_query_pool_results(VkDevice device, VkQueryPool pool, uint32_t first, std::array<uint64_t, 2>& ticks);
