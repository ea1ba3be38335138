/*
 * Builds a Vulkan instance and a logical device with a single compute queue, and notes the limits
 * that later code plans by. In creating the device, each step feeds the next: a physical device is
 * chosen, its known extensions set version fields in TarnVkDevice, these decide which features are
 * asked for, and names and features go to vkCreateDevice. A step that fails ends the work with its
 * VkResult. Calls go through the table `vk`, so the instance functions must be loaded before a
 * device is created.
 */
#include "engine/vulkan/device.h"

#include <algorithm>
#include <string_view>
#include <vector>

namespace {
// Vulkan tells a list in two calls: its length, then its entries.
template <class Entry, class Function, class... Owner>
VkResult enumerate(std::vector<Entry>& list, Function function, Owner... owner) {
    uint32_t count = 0;
    if (const VkResult result = function(owner..., &count, nullptr)) return result;
    list.resize(count);
    const VkResult result = function(owner..., &count, list.data());
    // The second call sets count to the entries it wrote, so this drops blank ones at the end if
    // the list got shorter between the calls.
    list.resize(count);
    return result;
}

VkPhysicalDeviceProperties properties_of(VkPhysicalDevice physical) {
    VkPhysicalDeviceProperties properties;
    vk.vkGetPhysicalDeviceProperties(physical, &properties);
    return properties;
}

VkPhysicalDevice choose(std::span<const VkPhysicalDevice> all, int32_t type) {
    if (type != any_vk_device)
        for (const VkPhysicalDevice physical : all)
            if (int32_t(properties_of(physical).deviceType) == type) return physical;
    // Type 2, a discrete GPU, gives null on a machine with only an integrated one of type 1, while
    // type 0 falls back to the first device listed. An empty list gives null whatever the type.
    const bool any = type == any_vk_device || type == VK_PHYSICAL_DEVICE_TYPE_OTHER;
    return any && !all.empty() ? all[0] : nullptr;
}

// 1 on a device that is too old to tell.
uint32_t subgroup_size(VkInstance instance, VkPhysicalDevice physical) {
    const auto ask = reinterpret_cast<PFN_vkGetPhysicalDeviceProperties2>(
        vk.vkGetInstanceProcAddr(instance, "vkGetPhysicalDeviceProperties2"));
    // The subgroup structure came with Vulkan 1.1. The entry point belongs to the instance, which
    // may be newer than the device, so the device's own version has to be checked as well.
    if (!ask || properties_of(physical).apiVersion < VK_API_VERSION_1_1) return 1;
    auto subgroup =
        vk_record<VkPhysicalDeviceSubgroupProperties>(VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_SUBGROUP_PROPERTIES);
    auto properties = vk_record<VkPhysicalDeviceProperties2>(VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_PROPERTIES_2);
    properties.pNext = &subgroup;
    ask(physical, &properties);
    return subgroup.subgroupSize;
}

// Notes the versions of those that we know, and returns their names.
std::vector<const char*> known_extensions(std::span<const VkExtensionProperties> offered, TarnVkDevice& device) {
    // Each entry refers to a field of device, so a match below writes its version straight there;
    // fields without a match keep the 0 that tarn_vk_device_create has set.
    const std::pair<std::string_view, uint32_t&> known[] = {
        {"VK_KHR_shader_float16_int8", device.float16_int8},
        {"VK_KHR_8bit_storage", device.storage_8bit},
        {"VK_KHR_shader_integer_dot_product", device.integer_dot_product}};
    std::vector<const char*> names;
    for (const VkExtensionProperties& extension : offered)
        for (const auto& [name, version] : known)
            if (name == extension.extensionName) {
                version = extension.specVersion;
                // The name isn't copied but points into `offered`, which must therefore live until
                // vkCreateDevice has been called.
                names.push_back(extension.extensionName);
            }
    return names;
}

// All that the device can do of its extensions for small numbers, chained for vkCreateDevice.
struct Features {
    VkPhysicalDeviceShaderFloat16Int8Features arithmetic = vk_record<VkPhysicalDeviceShaderFloat16Int8Features>(
        VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_SHADER_FLOAT16_INT8_FEATURES);
    VkPhysicalDevice8BitStorageFeatures storage =
        vk_record<VkPhysicalDevice8BitStorageFeatures>(VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_8BIT_STORAGE_FEATURES);
    // Points to members of this same object, so a Features must stay where it was built for as
    // long as the chain is in use.
    void* chain = nullptr;

    explicit Features(const TarnVkDevice& device) {
        if (!vk.vkGetPhysicalDeviceFeatures2KHR) return;
        if (device.float16_int8) chain = &arithmetic;
        if (device.storage_8bit) {
            // Each structure is put in front: with both extensions the driver walks head, storage,
            // arithmetic. The structure of a missing extension stays out of the chain.
            storage.pNext = chain;
            chain = &storage;
        }
        auto head = vk_record<VkPhysicalDeviceFeatures2>(VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2);
        head.pNext = chain;
        // The driver fills the chained structures with what it supports, and passing the same
        // chain to vkCreateDevice then turns on just that.
        vk.vkGetPhysicalDeviceFeatures2KHR(device.physical, &head);
    }
};

std::vector<VkQueueFamilyProperties> families_of(VkPhysicalDevice physical) {
    uint32_t count = 0;
    vk.vkGetPhysicalDeviceQueueFamilyProperties(physical, &count, nullptr);
    std::vector<VkQueueFamilyProperties> families(count);
    vk.vkGetPhysicalDeviceQueueFamilyProperties(physical, &count, families.data());
    return families;
}

void note_properties(TarnVkDevice& device) {
    // Bounds a work group by shared memory too: if a texel takes 16 bytes, 16384 bytes of shared
    // memory allow at most 1024 invocations, even where the device's own limit is higher.
    constexpr uint32_t texel_of_floats = vk_lanes * sizeof(float);
    const VkPhysicalDeviceProperties properties = properties_of(device.physical);
    const VkPhysicalDeviceLimits& limits = properties.limits;
    const auto size = [](const uint32_t (&extents)[3]) { return TarnVkSize{extents[0], extents[1], extents[2]}; };
    device.vendor_id = properties.vendorID;
    std::ranges::copy(properties.pipelineCacheUUID, device.pipeline_cache_uuid);
    // Some shaders share a texel of floats for each invocation.
    device.groups.max_invocations =
        std::min(limits.maxComputeWorkGroupInvocations, limits.maxComputeSharedMemorySize / texel_of_floats);
    device.groups.max_size = size(limits.maxComputeWorkGroupSize);
    device.groups.max_count = size(limits.maxComputeWorkGroupCount);
    device.max_image_dim[0] = limits.maxImageDimension1D;
    device.max_image_dim[1] = limits.maxImageDimension2D;
    device.max_image_dim[2] = limits.maxImageDimension3D;
    device.max_buffer_size = limits.maxStorageBufferRange;
    // A buffer counts against the limit of its shader stage and that of its descriptor set, so the
    // smaller one decides.
    device.max_storage_buffers =
        std::min(limits.maxPerStageDescriptorStorageBuffers, limits.maxDescriptorSetStorageBuffers);
    device.timestamp_period = limits.timestampPeriod;
}
}

VkResult tarn_vk_instance_create(VkInstance* instance) {
    uint32_t version = VK_API_VERSION_1_0;
    if (vk.vkEnumerateInstanceVersion)
        if (const VkResult result = vk.vkEnumerateInstanceVersion(&version)) return result;
    std::vector<VkLayerProperties> layers;                // none is turned on
    if (const VkResult result = enumerate(layers, vk.vkEnumerateInstanceLayerProperties)) return result;
    std::vector<VkExtensionProperties> offered;
    if (const VkResult result = enumerate(offered, vk.vkEnumerateInstanceExtensionProperties, nullptr)) return result;
    std::vector<const char*> extensions;
    // This extension provides vkGetPhysicalDeviceFeatures2KHR. Where that function is null,
    // Features leaves its chain empty and the device is created without the extra features.
    for (const VkExtensionProperties& extension : offered)
        if (std::string_view(extension.extensionName) == "VK_KHR_get_physical_device_properties2")
            extensions.push_back(extension.extensionName);

    auto application = vk_record<VkApplicationInfo>(VK_STRUCTURE_TYPE_APPLICATION_INFO);
    application.pApplicationName = "tarn";
    application.pEngineName = "tarn_vulkan";
    application.applicationVersion = application.engineVersion = VK_API_VERSION_1_0;
    // The patch number is dropped: 1.3.250 becomes 1.3.0.
    application.apiVersion = VK_MAKE_API_VERSION(0, 1, VK_API_VERSION_MINOR(version), 0);
    auto info = vk_record<VkInstanceCreateInfo>(VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO);
    info.pApplicationInfo = &application;
    info.enabledExtensionCount = uint32_t(extensions.size());
    info.ppEnabledExtensionNames = extensions.data();
    return vk_create(instance, vk.vkCreateInstance, &info, nullptr);
}

void tarn_vk_instance_destroy(VkInstance instance) {
    if (instance) vk.vkDestroyInstance(instance, nullptr);
}

VkResult tarn_vk_device_create(VkInstance instance, int32_t type, TarnVkDevice* device) {
    *device = {};
    std::vector<VkPhysicalDevice> all;
    if (const VkResult result = enumerate(all, vk.vkEnumeratePhysicalDevices, instance)) return result;
    const VkPhysicalDevice physical = device->physical = choose(all, type);
    if (!physical) return VK_ERROR_DEVICE_LOST;
    device->groups.subgroup_size = subgroup_size(instance, physical);
    std::vector<VkExtensionProperties> offered;
    if (const VkResult result = enumerate(offered, vk.vkEnumerateDeviceExtensionProperties, physical, nullptr))
        return result;
    // Has to come before Features, whose constructor reads the version fields set here.
    const std::vector<const char*> extensions = known_extensions(offered, *device);
    const Features features(*device);

    const std::vector<VkQueueFamilyProperties> families = families_of(physical);
    // The first family that computes is taken, also if it does graphics too. Its count of valid
    // timestamp bits, 0 where it can't write any, decides has_timestamps.
    const auto family =
        std::ranges::find_if(families, [](const auto& each) { return each.queueFlags & VK_QUEUE_COMPUTE_BIT; });
    if (family == families.end()) return VK_ERROR_INITIALIZATION_FAILED;
    device->compute_family = uint32_t(family - families.begin());
    device->has_timestamps = family->timestampValidBits > 0;
    const float priority = 1;
    const VkDeviceQueueCreateInfo queue = {
        VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO, nullptr, 0, device->compute_family, 1, &priority};

    auto info = vk_record<VkDeviceCreateInfo>(VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO);
    info.pNext = features.chain;
    info.queueCreateInfoCount = 1;
    info.pQueueCreateInfos = &queue;
    info.enabledExtensionCount = uint32_t(extensions.size());
    info.ppEnabledExtensionNames = extensions.data();
    if (const VkResult result = vk_create(&device->handle, vk.vkCreateDevice, physical, &info, nullptr)) return result;
    // vkGetDeviceQueue is a device function, so the table is filled for this device first.
    tarn_vk_device_functions_load(device->handle);
    vk.vkGetDeviceQueue(device->handle, device->compute_family, 0, &device->compute_queue);
    note_properties(*device);
    return VK_SUCCESS;
}

void tarn_vk_device_destroy(TarnVkDevice* device) {
    // The handle is still null when creation stopped before vkCreateDevice, so such a device can
    // be passed too. Clearing the struct makes a second call do nothing.
    if (device->handle) vk.vkDestroyDevice(device->handle, nullptr);
    *device = {};
}

VkResult tarn_vk_sampler_create(VkDevice device, VkSampler* sampler, VkFilter filter, VkSamplerAddressMode mode) {
    auto info = vk_record<VkSamplerCreateInfo>(VK_STRUCTURE_TYPE_SAMPLER_CREATE_INFO);
    info.magFilter = info.minFilter = filter;
    info.mipmapMode = VK_SAMPLER_MIPMAP_MODE_NEAREST;
    info.addressModeU = info.addressModeV = info.addressModeW = mode;
    info.maxAnisotropy = 1;
    // Takes effect only with clamping to the border: reads outside the image then give 0 in every
    // channel.
    info.borderColor = VK_BORDER_COLOR_FLOAT_TRANSPARENT_BLACK;
    return vk_create(sampler, vk.vkCreateSampler, device, &info, nullptr);
}

void tarn_vk_sampler_destroy(VkDevice device, VkSampler sampler) {
    if (sampler) vk.vkDestroySampler(device, sampler, nullptr);
}

VkResult tarn_vk_layers_supported(std::span<const char* const> wanted, std::span<const VkLayerProperties> layers) {
    // Compares the text of the names, not their addresses. An empty wish list succeeds; the first
    // name not found ends the search.
    for (const std::string_view name : wanted)
        if (std::ranges::none_of(layers, [&](const VkLayerProperties& layer) { return name == layer.layerName; }))
            return VK_ERROR_UNKNOWN;
    return VK_SUCCESS;
}
