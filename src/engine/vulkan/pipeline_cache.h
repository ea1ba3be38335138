// What a driver has compiled, kept for later pipelines. The context has one, and hands its data on to the next context.
//
//     tarn_vk_pipeline_cache_create(device, &cache, data);               // the driver ignores data that isn't its own
#pragma once
#include <cstddef>
#include <span>
#include <vector>

#include "engine/vulkan/functions.h"

VkResult tarn_vk_pipeline_cache_create(VkDevice device, VkPipelineCache* cache, std::span<const std::byte> data);
VkResult tarn_vk_pipeline_cache_data(VkDevice device, VkPipelineCache cache, std::vector<std::byte>& data);
VkResult tarn_vk_pipeline_cache_merge(VkDevice device, std::span<const VkPipelineCache> sources, VkPipelineCache into);
void tarn_vk_pipeline_cache_destroy(VkDevice device, VkPipelineCache cache);
