/*
 * Creates what a net needs to record Vulkan work, and records the barriers and timestamps that go
 * into it. A record holds a pool, two command buffers, a fence and, where the device has
 * timestamps, a query pool. Recording starts with the begin call, which discards the old contents,
 * and finishes with the end call, which makes results visible to the host. A null query pool means
 * no timing, and the query functions accept it.
 */
#include "engine/vulkan/commands.h"

namespace {
constexpr uint32_t queries_of_a_net = 2000;

// The barriers between commands use these masks on both sides, so they order dispatches and copies
// in either direction, including a write after a write.
constexpr VkPipelineStageFlags stages = VK_PIPELINE_STAGE_COMPUTE_SHADER_BIT | VK_PIPELINE_STAGE_TRANSFER_BIT;
constexpr VkAccessFlags writes = VK_ACCESS_SHADER_WRITE_BIT | VK_ACCESS_TRANSFER_WRITE_BIT;
constexpr VkAccessFlags accesses = writes | VK_ACCESS_SHADER_READ_BIT | VK_ACCESS_TRANSFER_READ_BIT;

template <class Barrier> Barrier after_all_writes(VkStructureType type) {
    auto barrier = vk_record<Barrier>(type);
    barrier.srcAccessMask = writes;
    barrier.dstAccessMask = accesses;
    // No queue family takes the resource over from another.
    barrier.srcQueueFamilyIndex = barrier.dstQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED;
    return barrier;
}
}

// The record has to come in empty. On an error, what was already made stays in it, and
// tarn_vk_cmd_record_destroy can clear that up because it skips null handles.
VkResult tarn_vk_cmd_record_create(const TarnVkDevice& device, TarnVkCmdRecord* record) {
    record->query_count = queries_of_a_net;
    auto pool = vk_record<VkCommandPoolCreateInfo>(VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO);
    // Without this flag the buffers couldn't be reset one at a time, as
    // tarn_vk_command_buffer_begin does.
    pool.flags = VK_COMMAND_POOL_CREATE_RESET_COMMAND_BUFFER_BIT;
    pool.queueFamilyIndex = device.compute_family;
    if (const VkResult result = vk_create(&record->pool, vk.vkCreateCommandPool, device.handle, &pool, nullptr))
        return result;

    auto buffer = vk_record<VkCommandBufferAllocateInfo>(VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO);
    buffer.commandPool = record->pool;
    buffer.level = VK_COMMAND_BUFFER_LEVEL_PRIMARY;
    buffer.commandBufferCount = 1;
    for (VkCommandBuffer* commands : {&record->forward, &record->transfer})
        if (const VkResult result = vk_create(commands, vk.vkAllocateCommandBuffers, device.handle, &buffer))
            return result;
    if (const VkResult result = tarn_vk_fence_create(device.handle, &record->fence)) return result;
    // The query pool stays null, which turns the timestamp calls below into no-ops.
    if (!device.has_timestamps) return VK_SUCCESS;

    auto queries = vk_record<VkQueryPoolCreateInfo>(VK_STRUCTURE_TYPE_QUERY_POOL_CREATE_INFO);
    queries.queryType = VK_QUERY_TYPE_TIMESTAMP;
    queries.queryCount = record->query_count;
    return vk_create(&record->queries, vk.vkCreateQueryPool, device.handle, &queries, nullptr);
}

// The device must have finished with all of these. The command buffers go before the pool they
// came from, and the emptied record makes a second call harmless.
void tarn_vk_cmd_record_destroy(VkDevice device, TarnVkCmdRecord* record) {
    if (record->queries) vk.vkDestroyQueryPool(device, record->queries, nullptr);
    if (record->fence) vk.vkDestroyFence(device, record->fence, nullptr);
    for (const VkCommandBuffer commands : {record->forward, record->transfer})
        if (commands) vk.vkFreeCommandBuffers(device, record->pool, 1, &commands);
    if (record->pool) vk.vkDestroyCommandPool(device, record->pool, nullptr);
    *record = {};
}

// Gives up timing rather than clearing it: the pool is destroyed and not made again here. The
// forward commands may refer to it, so they are reset first and have to be recorded anew before
// the next submission.
int tarn_vk_cmd_record_reset_queries(TarnVkCmdRecord* record, VkDevice device) {
    if (!record->queries) return 0;
    vk.vkResetCommandBuffer(record->forward, 0);
    vk.vkDestroyQueryPool(device, record->queries, nullptr);
    record->queries = VK_NULL_HANDLE;
    return 0;
}

// Both steps need a buffer that isn't pending on the device. No one-time flag is set here, so a
// finished recording can be submitted again without being recorded anew.
VkResult tarn_vk_command_buffer_begin(VkCommandBuffer commands) {
    if (const VkResult result = vk.vkResetCommandBuffer(commands, 0)) return result;
    const auto info = vk_record<VkCommandBufferBeginInfo>(VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO);
    return vk.vkBeginCommandBuffer(commands, &info);
}

VkResult tarn_vk_command_buffer_end(VkCommandBuffer commands) {
    // Waiting for a fence doesn't by itself make the device's writes visible to the host; this
    // barrier does. Memory that isn't host-coherent still has to be invalidated before it is read.
    const VkMemoryBarrier for_host = {VK_STRUCTURE_TYPE_MEMORY_BARRIER, nullptr, writes, VK_ACCESS_HOST_READ_BIT};
    vk.vkCmdPipelineBarrier(commands, stages, VK_PIPELINE_STAGE_HOST_BIT, 0, 1, &for_host, 0, nullptr, 0, nullptr);
    return vk.vkEndCommandBuffer(commands);
}

// Covers only the given range; other parts of the buffer stay unordered.
void tarn_vk_cmd_pipeline_barrier(VkCommandBuffer commands, VkBuffer buffer, VkDeviceSize offset, VkDeviceSize size) {
    auto barrier = after_all_writes<VkBufferMemoryBarrier>(VK_STRUCTURE_TYPE_BUFFER_MEMORY_BARRIER);
    barrier.buffer = buffer;
    barrier.offset = offset;
    barrier.size = size;
    vk.vkCmdPipelineBarrier(commands, stages, stages, 0, 0, nullptr, 1, &barrier, 0, nullptr);
}

// Also moves the image from one layout to the other. The old layout must be the current one, or
// undefined if the contents may be lost.
void tarn_vk_cmd_image_barrier(VkCommandBuffer commands, VkImage image, VkImageLayout from, VkImageLayout to) {
    auto barrier = after_all_writes<VkImageMemoryBarrier>(VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER);
    barrier.oldLayout = from;
    barrier.newLayout = to;
    barrier.image = image;
    // Colour only, first mip level and first layer; an image with more of either would need a
    // wider range.
    barrier.subresourceRange = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 1, 0, 1};
    vk.vkCmdPipelineBarrier(commands, stages, stages, 0, 0, nullptr, 0, nullptr, 1, &barrier);
}

VkResult tarn_vk_fence_create(VkDevice device, VkFence* fence) {
    const auto info = vk_record<VkFenceCreateInfo>(VK_STRUCTURE_TYPE_FENCE_CREATE_INFO);
    return vk_create(fence, vk.vkCreateFence, device, &info, nullptr);
}

// None of the fences may belong to a submission that is still pending.
VkResult tarn_vk_fence_reset(VkDevice device, uint32_t count, const VkFence* fences) {
    return vk.vkResetFences(device, count, fences);
}

// Vulkan requires a query to be reset before it is written again, so this is recorded ahead of the
// timestamps.
void tarn_vk_cmd_reset_query_pool(VkCommandBuffer commands, VkQueryPool pool, uint32_t first, uint32_t count) {
    if (pool) vk.vkCmdResetQueryPool(commands, pool, first, count);
}

// The time is taken once earlier commands have passed the compute stage, not when this command is
// reached.
void tarn_vk_cmd_write_timestamp(VkCommandBuffer commands, VkQueryPool pool, uint32_t query) {
    if (pool) vk.vkCmdWriteTimestamp(commands, VK_PIPELINE_STAGE_COMPUTE_SHADER_BIT, pool, query);
}

// Reads two neighbouring queries, so first = 6 gives 6 and 7, and first can be at most 1998 in a
// pool of 2000. It doesn't wait: if either is missing the answer is VK_NOT_READY, the same as
// without a pool. The values are device ticks, not nanoseconds.
VkResult tarn_vk_query_pool_results(VkDevice device, VkQueryPool pool, uint32_t first, std::array<uint64_t, 2>& ticks) {
    if (!pool) return VK_NOT_READY;
    return vk.vkGetQueryPoolResults(device, pool, first, uint32_t(ticks.size()), sizeof ticks, ticks.data(),
                                    sizeof(uint64_t), VK_QUERY_RESULT_64_BIT);
}
