// The entry points of the phone's Vulkan library, which is opened at run time.
//
//     vk.vkCmdDispatch(commands, x, y, z);
//
// The table is written under the context's mutex while no net is attached, and read without a lock afterwards.
#pragma once
#define VK_NO_PROTOTYPES
#include <vulkan/vulkan_core.h>

#define TARN_VK_GLOBAL_FUNCTIONS(each) \
    each(vkCreateInstance) each(vkEnumerateInstanceExtensionProperties) each(vkEnumerateInstanceLayerProperties) \
    each(vkEnumerateInstanceVersion)

#define TARN_VK_INSTANCE_FUNCTIONS(each) \
    each(vkCreateDevice) each(vkDestroyInstance) each(vkEnumerateDeviceExtensionProperties) \
    each(vkEnumerateDeviceLayerProperties) each(vkEnumeratePhysicalDevices) each(vkGetDeviceProcAddr) \
    each(vkGetPhysicalDeviceFeatures) each(vkGetPhysicalDeviceFormatProperties) \
    each(vkGetPhysicalDeviceImageFormatProperties) each(vkGetPhysicalDeviceMemoryProperties) \
    each(vkGetPhysicalDeviceProperties) each(vkGetPhysicalDeviceQueueFamilyProperties) \
    each(vkGetPhysicalDeviceSparseImageFormatProperties) each(vkGetPhysicalDeviceFeatures2KHR)

#define TARN_VK_DEVICE_FUNCTIONS(each) \
    each(vkAllocateCommandBuffers) each(vkAllocateDescriptorSets) each(vkAllocateMemory) each(vkBeginCommandBuffer) \
    each(vkBindBufferMemory) each(vkBindImageMemory) each(vkCmdBindDescriptorSets) each(vkCmdBindPipeline) \
    each(vkCmdCopyBuffer) each(vkCmdCopyBufferToImage) each(vkCmdCopyImage) each(vkCmdCopyImageToBuffer) \
    each(vkCmdCopyQueryPoolResults) each(vkCmdDispatch) each(vkCmdExecuteCommands) each(vkCmdPipelineBarrier) \
    each(vkCmdPushConstants) each(vkCmdResetQueryPool) each(vkCmdWriteTimestamp) each(vkCreateBuffer) \
    each(vkCreateBufferView) each(vkCreateCommandPool) each(vkCreateComputePipelines) each(vkCreateDescriptorPool) \
    each(vkCreateDescriptorSetLayout) each(vkCreateFence) each(vkCreateImage) each(vkCreateImageView) \
    each(vkCreatePipelineCache) each(vkCreatePipelineLayout) each(vkCreateQueryPool) each(vkCreateSampler) \
    each(vkCreateShaderModule) each(vkDestroyBuffer) each(vkDestroyBufferView) each(vkDestroyCommandPool) \
    each(vkDestroyDescriptorPool) each(vkDestroyDescriptorSetLayout) each(vkDestroyDevice) each(vkDestroyFence) \
    each(vkDestroyImage) each(vkDestroyImageView) each(vkDestroyPipeline) each(vkDestroyPipelineCache) \
    each(vkDestroyPipelineLayout) each(vkDestroyQueryPool) each(vkDestroySampler) each(vkDestroyShaderModule) \
    each(vkEndCommandBuffer) each(vkFreeCommandBuffers) each(vkFreeDescriptorSets) each(vkFreeMemory) \
    each(vkGetBufferMemoryRequirements) each(vkGetDeviceQueue) each(vkGetImageMemoryRequirements) \
    each(vkGetImageSubresourceLayout) each(vkGetPipelineCacheData) each(vkGetQueryPoolResults) \
    each(vkInvalidateMappedMemoryRanges) each(vkMapMemory) each(vkMergePipelineCaches) each(vkQueueSubmit) \
    each(vkResetCommandBuffer) each(vkResetCommandPool) each(vkResetFences) each(vkUnmapMemory) \
    each(vkUpdateDescriptorSets) each(vkWaitForFences)

// Null where the library lacks one: those of Vulkan 1.0 it always has.
struct TarnVkFunctions {
    PFN_vkGetInstanceProcAddr vkGetInstanceProcAddr;
#define TARN_VK_MEMBER(name) PFN_##name name;
    TARN_VK_GLOBAL_FUNCTIONS(TARN_VK_MEMBER)
    TARN_VK_INSTANCE_FUNCTIONS(TARN_VK_MEMBER)
    TARN_VK_DEVICE_FUNCTIONS(TARN_VK_MEMBER)
#undef TARN_VK_MEMBER
};
extern TarnVkFunctions vk;

int tarn_vk_library_load();         // −1: there is no library, or it isn't Vulkan
void tarn_vk_instance_functions_load(VkInstance instance);
void tarn_vk_device_functions_load(VkDevice device);
int tarn_vk_library_unload();

const char* tarn_vk_result_name(VkResult result);

// One of Vulkan's records with its type set, and all else zero.
template <class Record> constexpr Record vk_record(VkStructureType type) {
    Record record = {};
    record.sType = type;
    return record;
}

// Calls a function whose last argument takes a new handle. A driver that fails may leave anything there: this, null.
template <class Handle, class Function, class... Arguments>
VkResult vk_create(Handle* handle, Function function, Arguments... arguments) {
    const VkResult result = function(arguments..., handle);
    if (result != VK_SUCCESS) *handle = VK_NULL_HANDLE;
    return result;
}
