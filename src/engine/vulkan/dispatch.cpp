/*
 * Turns a plan of shader, bindings and constants into a pipeline, and records its dispatches in
 * the forward command buffer of its net. The bound memory decides the descriptor types, and these,
 * with the shader's name and the compiled-in numbers, form the key under which programs are
 * shared. Recording goes from tarn_vk_net_cmd_begin through the dispatches to tarn_vk_net_cmd_end,
 * and tarn_vk_net_submit_wait then runs the lot. The layouts written into descriptors must be
 * those that tarn_vk_cmd_prepare_bindings brings the images to.
 */
#include "engine/vulkan/dispatch.h"

#include <algorithm>

#include "engine/vulkan/context.h"
#include "engine/vulkan/transfer.h"

namespace {
using Kind = TarnVkBindingKind;
constexpr VkImageLayout sampled = VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL, stored = VK_IMAGE_LAYOUT_GENERAL;

VkDescriptorType descriptor_type(const TarnVkMemory* memory) {
    // A binding without memory stays a sampler in image mode, though nothing is written to it. In
    // buffer mode it gets no descriptor, and pipeline creation passes its index on as unused.
    if (!memory) return tarn_vk_uses_images() ? VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER : vk_no_descriptor;
    if (memory->kind == Kind::image_written) return VK_DESCRIPTOR_TYPE_STORAGE_IMAGE;
    return memory->is_image() ? VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER : VK_DESCRIPTOR_TYPE_STORAGE_BUFFER;
}

// The limits for images are never reached: a shader has at most 8 that it reads, and 2 that it writes.
bool has_room_for(const TarnVkDevice& device, const std::vector<VkDescriptorType>& types) {
    return std::ranges::count(types, VK_DESCRIPTOR_TYPE_STORAGE_BUFFER) <= int64_t{device.max_storage_buffers};
}

std::vector<uint32_t> compiled_numbers(const TarnVkPipelinePlan& plan, const std::vector<VkDescriptorType>& types) {
    // The count of types keeps the two lists apart: one type 1 with the constant 3 ends in 1, 1,
    // 3, while types 1 and 3 without constants end in 2, 1, 3.
    std::vector<uint32_t> all = {plan.local.x, plan.local.y, plan.local.z, plan.push_words, uint32_t(types.size())};
    all.insert(all.end(), types.begin(), types.end());
    all.insert(all.end(), plan.constants.begin(), plan.constants.end());
    return all;
}

void write_descriptor(TarnVkDescriptor to, const TarnVkMemory& memory) {
    const TarnVkContext& context = tarn_vk_context();
    const VkDevice device = context.device.handle;
    if (to.type == VK_DESCRIPTOR_TYPE_STORAGE_IMAGE)
        tarn_vk_write_image_descriptor(device, to, {VK_NULL_HANDLE, memory.view, stored});
    else if (memory.is_image()) tarn_vk_write_image_descriptor(device, to, {context.sampler, memory.view, sampled});
    else tarn_vk_write_buffer_descriptor(device, to, {memory.buffer, 0, memory.size});
}

VkCommandBuffer commands_of(uint32_t record) { return tarn_vk_net_record(record).commands.forward; }
}

// A kernel called pool with u8 gives pool_image_u8 in image mode and pool_buffer_u8 in buffer
// mode; types not listed here add nothing.
std::string tarn_vk_shader_name(std::string_view kernel, TarnDataType type) {
    const char* const suffix = type == TarnDataType::f16   ? "_half_sa"
                               : type == TarnDataType::i16 ? "_u16"
                               : type == TarnDataType::u8  ? "_u8"
                                                           : "";
    return std::string(kernel) + (tarn_vk_uses_images() ? "_image" : "_buffer") + suffix;
}

TarnVkPipeline* tarn_vk_pipeline_create(const TarnVkPipelinePlan& plan, TarnVkSize global, TarnDataType type,
                                        uint32_t record, TarnVkPrograms* programs) {
    TarnVkContext& context = tarn_vk_context();
    if (!context.device.groups.allow(plan.local)) return nullptr;
    std::vector<VkDescriptorType> types;
    TarnVkUnused unused;
    for (const TarnVkMemory* memory : plan.bindings) {
        types.push_back(descriptor_type(memory));
        if (types.back() == vk_no_descriptor) unused.push_back(uint32_t(types.size()) - 1);
    }
    if (!has_room_for(context.device, types)) return nullptr;
    const std::string name = tarn_vk_shader_name(plan.shader, type);
    const VkShaderModule module = tarn_vk_shader(name, unused);
    TarnVkPipeline* pipeline = nullptr;
    {
        // Nets on other threads may want the same entry, so the lock is held until the pipeline
        // object is made from it. The context's other mutex, taken in tarn_vk_shader, is free
        // again by now.
        const std::lock_guard lock(context.programs_mutex);
        TarnVkProgram& program = (programs ? *programs : context.programs)[{name, compiled_numbers(plan, types)}];
        pipeline = tarn_vk_pipeline_object_create(context.device.handle, module, plan, types, context.pipeline_cache,
                                                  &program);
    }
    if (!pipeline) return nullptr;
    pipeline->global = global;
    pipeline->record = record;
    for (uint32_t i = 0; i < types.size(); ++i)
        if (plan.bindings[i]) write_descriptor({pipeline->set, i, types[i]}, *plan.bindings[i]);
    return pipeline;
}

void tarn_vk_pipeline_destroy(TarnVkPipeline* pipeline) {
    // The context must still be open, as its device is needed to destroy the pipeline.
    if (pipeline) tarn_vk_pipeline_object_destroy(pipeline, tarn_vk_context().device.handle);
}

void tarn_vk_cmd_prepare_bindings(VkCommandBuffer commands, const TarnVkPipeline* pipeline) {
    for (TarnVkMemory* const memory : pipeline->plan.bindings) {
        if (!memory) continue;
        // A buffer gets a barrier at each use, and a written image its layout call even if the
        // layout is already right, since earlier work on them must come first. An image that is
        // read and already in the sampled layout needs nothing: reads don't disturb one another.
        if (!memory->is_image()) tarn_vk_cmd_pipeline_barrier(commands, memory->buffer, 0, memory->size);
        else if (memory->kind == Kind::image_written) tarn_vk_cmd_change_layout(commands, memory, stored);
        else if (memory->kind == Kind::image_read && memory->layout != sampled)
            tarn_vk_cmd_change_layout(commands, memory, sampled);
    }
}

void tarn_vk_cmd_timed_dispatch(VkCommandBuffer commands, const TarnVkPipeline* pipeline,
                                std::span<const uint32_t> words, uint32_t timing_slot) {
    const VkQueryPool queries = tarn_vk_net_record(pipeline->record).commands.queries;
    // Vulkan wants a query reset before it is written again. Recording the reset makes it happen
    // at each submission of the buffer. Slot 3 uses queries 6 and 7; with a null pool only the
    // dispatch is recorded.
    tarn_vk_cmd_reset_query_pool(commands, queries, 2 * timing_slot, 2);
    tarn_vk_cmd_write_timestamp(commands, queries, 2 * timing_slot);
    tarn_vk_record_dispatch(commands, pipeline, words);
    tarn_vk_cmd_write_timestamp(commands, queries, 2 * timing_slot + 1);
}

void tarn_vk_dispatch(const TarnVkPipeline* pipeline, std::span<const uint32_t> words) {
    if (!pipeline) return;
    const VkCommandBuffer commands = commands_of(pipeline->record);
    tarn_vk_cmd_prepare_bindings(commands, pipeline);
    if (pipeline->kernel_name) tarn_vk_cmd_timed_dispatch(commands, pipeline, words, pipeline->timing_slot);
    else tarn_vk_record_dispatch(commands, pipeline, words);
}

VkResult tarn_vk_net_cmd_begin(uint32_t record) { return tarn_vk_command_buffer_begin(commands_of(record)); }
VkResult tarn_vk_net_cmd_end(uint32_t record) { return tarn_vk_command_buffer_end(commands_of(record)); }

VkResult tarn_vk_net_submit_wait(uint32_t record) {
    // The fence and the buffer are the record's own, so a net can have only one such run in
    // flight.
    const TarnVkCmdRecord& commands = tarn_vk_net_record(record).commands;
    return tarn_vk_queue_submit_wait(commands.forward, commands.fence);
}
