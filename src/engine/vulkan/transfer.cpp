/*
 * Records copies between buffers and images into a net's transfer commands, and submits them. A
 * caller begins, adds copies, then submits and waits, with the same record number throughout, as
 * that is how each step finds its command buffer. The layout noted in an image follows what has
 * been recorded, not what the device has run, so the next barrier recorded starts from the right
 * one.
 */
#include "engine/vulkan/transfer.h"

#include "engine/vulkan/context.h"

namespace {
VkCommandBuffer commands_of(uint32_t record) { return tarn_vk_net_record(record).commands.transfer; }

VkBufferImageCopy from_the_corner(TarnVkSize extent) {
    // The fields left at zero matter: both offsets are 0, and a row length and image height of 0
    // tell Vulkan that the buffer is packed as tightly as the extent.
    VkBufferImageCopy region = {};
    region.imageSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1};
    region.imageExtent = {extent.x, extent.y, extent.z};
    return region;
}

void barrier(VkCommandBuffer commands, const TarnVkMemory* buffer) {
    tarn_vk_cmd_pipeline_barrier(commands, buffer->buffer, 0, buffer->size);
}
}

VkResult tarn_vk_net_transfer_begin(uint32_t record) { return tarn_vk_command_buffer_begin(commands_of(record)); }

VkResult tarn_vk_net_transfer_submit_wait(uint32_t record) {
    const TarnVkCmdRecord& commands = tarn_vk_net_record(record).commands;
    // VK_SUCCESS is 0, so another result returns here and nothing is submitted.
    if (const VkResult result = tarn_vk_command_buffer_end(commands.transfer)) return result;
    return tarn_vk_queue_submit_wait(commands.transfer, commands.fence);
}

void tarn_vk_cmd_change_layout(VkCommandBuffer commands, TarnVkMemory* image, VkImageLayout layout) {
    tarn_vk_cmd_image_barrier(commands, image->image, image->layout, layout);
    image->layout = layout;
}

void tarn_vk_cmd_copy_buffer(TarnVkMemory* to, TarnVkMemory* from, uint32_t bytes, uint32_t record) {
    const VkCommandBuffer commands = commands_of(record);
    const VkBufferCopy region = {0, 0, bytes};
    // The barriers on both sides keep order: the copy follows earlier work on the source, and
    // later commands follow the copy's writes to the target.
    barrier(commands, from);
    vk.vkCmdCopyBuffer(commands, from->buffer, to->buffer, 1, &region);
    barrier(commands, to);
}

void tarn_vk_cmd_copy_buffer_to_image(TarnVkMemory* buffer, TarnVkMemory* image, TarnVkSize extent, uint32_t record) {
    const VkCommandBuffer commands = commands_of(record);
    const VkBufferImageCopy region = from_the_corner(extent);
    // Vulkan accepts undefined as the old layout whatever the real one is, and may then drop the
    // contents. So texels outside a smaller extent don't keep their values either.
    image->layout = VK_IMAGE_LAYOUT_UNDEFINED;
    tarn_vk_cmd_change_layout(commands, image, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
    vk.vkCmdCopyBufferToImage(commands, buffer->buffer, image->image, image->layout, 1, &region);
    tarn_vk_cmd_change_layout(commands, image, VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL);
}

void tarn_vk_cmd_copy_image_to_buffer(TarnVkMemory* buffer, TarnVkMemory* image, TarnVkSize extent, uint32_t record) {
    const VkCommandBuffer commands = commands_of(record);
    const VkBufferImageCopy region = from_the_corner(extent);
    // Kept now, because the change below overwrites it.
    const VkImageLayout before = image->layout;
    tarn_vk_cmd_change_layout(commands, image, VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL);
    vk.vkCmdCopyImageToBuffer(commands, image->image, image->layout, buffer->buffer, 1, &region);
    // There is no way back to an undefined layout.
    tarn_vk_cmd_change_layout(commands, image, before == VK_IMAGE_LAYOUT_UNDEFINED ? VK_IMAGE_LAYOUT_GENERAL : before);
    barrier(commands, buffer);
}
