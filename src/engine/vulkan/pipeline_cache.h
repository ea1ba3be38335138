// What a driver has compiled, kept for later pipelines or a later process. The context makes none by itself.
//
//     tarn_vk_pipeline_cache_create(device, &tarn_vk_context().pipeline_cache, stored);
#pragma once
#include <cstddef>
#include <span>
#include <vector>

#include "engine/vulkan/functions.h"

VkResult tarn_vk_pipeline_cache_create(VkDevice device, VkPipelineCache* cache, std::span<const std::byte> data);
VkResult tarn_vk_pipeline_cache_data(VkDevice device, VkPipelineCache cache, std::vector<std::byte>& data);
VkResult tarn_vk_pipeline_cache_merge(VkDevice device, std::span<const VkPipelineCache> sources, VkPipelineCache into);
void tarn_vk_pipeline_cache_destroy(VkDevice device, VkPipelineCache cache);
