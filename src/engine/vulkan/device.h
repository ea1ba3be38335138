// Opens a Vulkan device: the instance, the choice of a GPU, its queue, and what it can do.
//
//     tarn_vk_instance_create(&instance);
//     tarn_vk_instance_functions_load(instance);
//     tarn_vk_device_create(instance, any_vk_device, &device);
#pragma once
#include <span>

#include "engine/vulkan/functions.h"
#include "engine/vulkan/local_size.h"

struct TarnVkDevice {
    VkDevice handle;
    VkPhysicalDevice physical;
    // It takes copies too. They are waited for, so a second one would save nothing, and what it had written would have
    // to change hands.
    VkQueue compute_queue;
    uint32_t compute_family;
    uint32_t vendor_id;
    uint8_t pipeline_cache_uuid[VK_UUID_SIZE];
    TarnVkGroupLimits groups;
    uint32_t max_image_dim[3];                // texels along an edge of a 1-D, 2-D and 3-D image
    uint32_t max_buffer_size;                 // bytes that a shader can reach
    uint32_t max_storage_buffers;             // of a shader: 4 is all that Vulkan promises
    bool has_timestamps;                      // in the family that computes
    float timestamp_period;                   // ns for a tick
    uint32_t float16_int8, storage_8bit, integer_dot_product;      // versions of these extensions; 0: not there
};

constexpr int32_t any_vk_device = -1;

VkResult tarn_vk_instance_create(VkInstance* instance);
void tarn_vk_instance_destroy(VkInstance instance);
// The first device of a VkPhysicalDeviceType. Type 0 is what a fresh configuration holds: failing that, any will do.
VkResult tarn_vk_device_create(VkInstance instance, int32_t type, TarnVkDevice* device);
void tarn_vk_device_destroy(TarnVkDevice* device);

VkResult tarn_vk_sampler_create(VkDevice device, VkSampler* sampler, VkFilter filter, VkSamplerAddressMode mode);
void tarn_vk_sampler_destroy(VkDevice device, VkSampler sampler);

VkResult tarn_vk_layers_supported(std::span<const char* const> wanted, std::span<const VkLayerProperties> layers);
