/*
 * Opens the process's Vulkan device when a first net attaches and closes it when the last
 * attachment is gone. Attaching takes a free command record and enters its number in the net map;
 * detaching frees the record, and an empty map is the sign to tear everything down, also after a
 * failed attach. One mutex guards the map, the records, the shader modules and submission to the
 * queue. The accessors use the context without a check, so a net must be attached.
 */
#include "engine/vulkan/context.h"

#include <algorithm>
#include <cstring>
#include <mutex>

#include "engine/engine.h"
#include "engine/vulkan/pipeline_cache.h"

namespace {
std::mutex vulkan_mutex;                                  // for these, the records, the modules and the queue
TarnVkContext* context;                                   // there while the map has an entry

// Never destroyed, as a static object may close its net after ours have gone.
union Lasting {
    struct {
        std::multimap<const TarnNet*, uint32_t> net_map;
        std::vector<std::byte> compiled;
    } kept = {};
    ~Lasting() {}
} lasting;
auto& tarn_vk_net_map = lasting.kept.net_map;             // an entry for each attach; a net uses its first
auto& compiled_before = lasting.kept.compiled;            // the driver's cache of the last context, for the next burst

int32_t wanted_device_type(const TarnNet* net) {
    int32_t type = any_vk_device;
    if (has_flag(net, has_extension) && net->options)
        std::memcpy(&type, static_cast<const char*>(net->options) + offsetof(TarnNetConfig, device_type), sizeof type);
    return type;
}

int open_context(int32_t device_type) {
    if (const int status = tarn_vk_library_load()) return status;
    // Set before the steps that can fail, so that close_context finds what was made up to the
    // failure.
    context = new TarnVkContext;
    if (const VkResult result = tarn_vk_instance_create(&context->instance)) return result;
    tarn_vk_instance_functions_load(context->instance);
    if (tarn_vk_device_create(context->instance, device_type, &context->device)) return tarn_bad_argument;
    context->uses_images = context->device.vendor_id != vk_vendor_arm;
    context->modules = tarn_vk_shader_modules_create(*tarn_vk_shader_table());
    const VkDevice device = context->device.handle;
    tarn_vk_pipeline_cache_create(device, &context->pipeline_cache, compiled_before);       // pipelines do without one
    return tarn_vk_sampler_create(device, &context->sampler, VK_FILTER_NEAREST,
                                  VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_BORDER);
}

// Also one that was opened halfway.
void close_context() {
    if (context) {
        const VkDevice device = context->device.handle;
        tarn_vk_sampler_destroy(device, context->sampler);
        tarn_vk_programs_destroy(context->programs, device);
        // The driver's data has to be read while the cache still exists; open_context hands it to
        // the next cache.
        if (context->pipeline_cache) tarn_vk_pipeline_cache_data(device, context->pipeline_cache, compiled_before);
        tarn_vk_pipeline_cache_destroy(device, context->pipeline_cache);
        for (const auto& record : context->records) {
            for (const auto& [type, memory] : record->stand_ins)
                if (memory) memory->table->release(memory, device);
            tarn_vk_cmd_record_destroy(device, &record->commands);
        }
        tarn_vk_shader_module_destroy(device, context->modules);
        // What belongs to the device goes before it, and the device before its instance, as Vulkan
        // requires.
        tarn_vk_device_destroy(&context->device);
        tarn_vk_instance_destroy(context->instance);
        delete context;
        context = nullptr;
    }
    tarn_vk_library_unload();
}

int take_record(const TarnNet* net) {
    auto& records = context->records;
    // A record left by a detached net is preferred to a new one. The vector grows only when all
    // are in use and doesn't shrink while the context is open, so a number stays valid.
    auto found = std::ranges::find_if(records, [](const auto& record) { return !record->in_use; });
    if (found == records.end()) found = records.insert(found, std::make_unique<TarnVkNetRecord>());
    TarnVkCmdRecord& commands = (*found)->commands;
    // No query pool means that the record is new or has no timestamps, so its buffers are made
    // anew; what a used one still holds is given back first.
    if (!commands.queries) {
        tarn_vk_cmd_record_destroy(context->device.handle, &commands);
        if (const VkResult result = tarn_vk_cmd_record_create(context->device, &commands)) {
            tarn_vk_cmd_record_destroy(context->device.handle, &commands);
            return result;
        }
    }
    commands.timing_slots = 0;
    // Numbers are positions plus one: the third record, at position 2, gets 3. The record is
    // marked as in use only after emplace, which may throw, so that a failure leaves it free.
    tarn_vk_net_map.emplace(net, uint32_t(found - records.begin()) + 1);
    (*found)->in_use = true;
    return tarn_ok;
}
}

int tarn_vk_net_attach(const TarnNet* net) {
    const std::lock_guard lock(vulkan_mutex);
    int status = tarn_ok;
    try {
        if (!context) status = open_context(wanted_device_type(net));
        if (!status) status = take_record(net);
    } catch (const std::bad_alloc&) {
        status = tarn_no_room;
    }
    if (tarn_vk_net_map.empty()) close_context();
    return status;
}

void tarn_vk_net_detach(const TarnNet* net) {
    const std::lock_guard lock(vulkan_mutex);
    auto [first, last] = tarn_vk_net_map.equal_range(net);
    if (first == last) return;
    // Equal keys keep the order in which they were added, so this takes back the newest
    // attachment. The net's first entry, which tarn_vk_net_index reports, goes last.
    --last;
    context->records[last->second - 1]->in_use = false;
    tarn_vk_net_map.erase(last);
    if (tarn_vk_net_map.empty()) close_context();
}

uint32_t tarn_vk_net_index(const TarnNet* net) {
    const std::lock_guard lock(vulkan_mutex);
    const auto [first, last] = tarn_vk_net_map.equal_range(net);
    return first == last ? vk_not_attached : first->second;
}

TarnVkContext& tarn_vk_context() { return *context; }

TarnVkNetRecord& tarn_vk_net_record(uint32_t record) {
    // The lock guards against an attach that grows the vector meanwhile. The reference outlives
    // the lock because each record has its own allocation, which growing doesn't move.
    const std::lock_guard lock(vulkan_mutex);
    return *context->records[record - 1];
}

VkShaderModule tarn_vk_shader(std::string_view name, const TarnVkUnused& unused) {
    const std::lock_guard lock(vulkan_mutex);
    return tarn_vk_shader_module_find(context->device.handle, context->modules, name, unused);
}

VkResult tarn_vk_queue_submit_wait(VkCommandBuffer commands, VkFence fence) {
    const TarnVkDevice& device = context->device;
    if (const VkResult result = tarn_vk_fence_reset(device.handle, 1, &fence)) return result;
    auto info = vk_record<VkSubmitInfo>(VK_STRUCTURE_TYPE_SUBMIT_INFO);
    info.commandBufferCount = 1;
    info.pCommandBuffers = &commands;
    {
        // Vulkan wants access to a queue serialised. The lock ends before the wait, so one net's
        // run doesn't hold up the submissions of others.
        const std::lock_guard lock(vulkan_mutex);
        if (const VkResult result = vk.vkQueueSubmit(device.compute_queue, 1, &info, fence)) return result;
    }
    return vk.vkWaitForFences(device.handle, 1, &fence, VK_TRUE, UINT64_MAX);
}
