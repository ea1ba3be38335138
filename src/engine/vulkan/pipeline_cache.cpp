/*
 * Thin calls around a VkPipelineCache that fill it from earlier bytes, read it back into a vector,
 * merge others into it and destroy it, with the driver's VkResult passed on to the caller.
 */
#include "engine/vulkan/pipeline_cache.h"

#include <new>

VkResult tarn_vk_pipeline_cache_create(VkDevice device, VkPipelineCache* cache, std::span<const std::byte> data) {
    auto info = vk_record<VkPipelineCacheCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_CACHE_CREATE_INFO);
    info.initialDataSize = data.size();
    info.pInitialData = data.data();
    return vk_create(cache, vk.vkCreatePipelineCache, device, &info, nullptr);
}

VkResult tarn_vk_pipeline_cache_data(VkDevice device, VkPipelineCache cache, std::vector<std::byte>& data) {
    data.clear();
    size_t size = 0;
    // The driver is asked twice, here for the size alone. An error or an empty cache ends the call
    // with `data` already cleared.
    if (const VkResult result = vk.vkGetPipelineCacheData(device, cache, &size, nullptr); result || !size)
        return result;
    try {
        data.resize(size);
    } catch (const std::bad_alloc&) {
        return VK_ERROR_OUT_OF_HOST_MEMORY;
    }
    const VkResult result = vk.vkGetPipelineCacheData(device, cache, &size, data.data());
    // VK_INCOMPLETE is positive, so what was written is kept and cut to the size the driver
    // reports back. Errors are negative and leave nothing.
    data.resize(result < 0 ? 0 : size);
    return result;
}

VkResult tarn_vk_pipeline_cache_merge(VkDevice device, std::span<const VkPipelineCache> sources, VkPipelineCache into) {
    return vk.vkMergePipelineCaches(device, into, uint32_t(sources.size()), sources.data());
}

void tarn_vk_pipeline_cache_destroy(VkDevice device, VkPipelineCache cache) {
    if (cache) vk.vkDestroyPipelineCache(device, cache, nullptr);
}
