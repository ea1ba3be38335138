// The one Vulkan device of the process, shared by all nets that run on it.
//
// The first net that attaches opens it, the last one that detaches closes it. Each has a command record, which the
// other functions of this folder find by its number.
//
//     if (const int status = tarn_vk_net_attach(net)) return status;
//     const uint32_t record = tarn_vk_net_index(net);
//     tarn_vk_net_detach(net);
//
// Tensors are 3-D images, or storage buffers on Arm's GPUs: the mode is fixed while the context lives.
#pragma once
#include <map>
#include <memory>
#include <mutex>

#include "engine/net_block.h"
#include "engine/vulkan/commands.h"
#include "engine/vulkan/memory_object.h"
#include "engine/vulkan/pipeline_object.h"
#include "engine/vulkan/shader_modules.h"

// What the context keeps for a net. That of a released net serves the next one.
struct TarnVkNetRecord {
    TarnVkCmdRecord commands = {};
    bool in_use = false;
    std::map<TarnDataType, TarnVkMemory*> stand_ins;      // see tarn_vk_stand_in
};

// Only `records`, `modules` and `programs` change while nets are attached. The functions below reach the first two
// under the context's mutex; programs have one of their own, so that compiling holds up no run.
struct TarnVkContext {
    VkInstance instance = nullptr;
    TarnVkDevice device = {};
    std::vector<std::unique_ptr<TarnVkNetRecord>> records;
    TarnVkShaderModules modules;
    VkPipelineCache pipeline_cache = VK_NULL_HANDLE;      // null: the driver has refused one
    TarnVkPrograms programs;                              // later nets find them here
    std::mutex programs_mutex;
    VkSampler sampler = VK_NULL_HANDLE;                   // nearest texel; 0 outside the image
    bool uses_images = true;
};

constexpr uint32_t vk_vendor_arm = 0x13B5, vk_vendor_nvidia = 0x10DE;
constexpr uint32_t vk_not_attached = UINT32_MAX;

// −1: no library, 2: no device, or the VkResult of what failed. A failure leaves nothing behind.
int tarn_vk_net_attach(const TarnNet* net);
void tarn_vk_net_detach(const TarnNet* net);              // nothing for a net that isn't attached
uint32_t tarn_vk_net_index(const TarnNet* net);           // from 1 on, or vk_not_attached

// All that follows needs an attached net.
TarnVkContext& tarn_vk_context();
TarnVkNetRecord& tarn_vk_net_record(uint32_t record);
VkShaderModule tarn_vk_shader(std::string_view name, const TarnVkUnused& unused);           // null: there is none
// Runs the commands on the compute queue, and returns when they are done. Other threads may submit meanwhile.
VkResult tarn_vk_queue_submit_wait(VkCommandBuffer commands, VkFence fence);

inline bool tarn_vk_uses_images() { return tarn_vk_context().uses_images; }
inline uint32_t tarn_vk_max_image_dim3d() { return tarn_vk_context().device.max_image_dim[2]; }
inline uint32_t tarn_vk_max_invocations() { return tarn_vk_context().device.groups.max_invocations; }
inline uint32_t tarn_vk_vendor_id() { return tarn_vk_context().device.vendor_id; }
inline uint32_t tarn_vk_has_integer_dot_product() { return tarn_vk_context().device.integer_dot_product; }
