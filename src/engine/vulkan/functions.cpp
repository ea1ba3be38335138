/*
 * Opens the Vulkan library and fills the table vk in three stages: global functions, then those of
 * an instance, then those of a device. The order matters, because each stage looks its functions
 * up through a pointer that an earlier one found. Unloading closes the library and empties the
 * table.
 */
#include "engine/vulkan/functions.h"

#include "platform/vendor_library.h"

namespace {
constinit VendorLibrary library;
}

TarnVkFunctions vk;

#define RESOLVE(name) vk.name = reinterpret_cast<PFN_##name>(find(#name));

int tarn_vk_library_load() {
    vk = {};
    if (!library.open("libvulkan.so")) return -1;
    const auto find = [](const char* name) { return vk.vkGetInstanceProcAddr(nullptr, name); };
    if (library.find("vkGetInstanceProcAddr", vk.vkGetInstanceProcAddr)) {
        TARN_VK_GLOBAL_FUNCTIONS(RESOLVE)
    }
    // vkEnumerateInstanceVersion isn't asked for: a library of Vulkan 1.0 lacks it and is still
    // usable.
    if (vk.vkCreateInstance && vk.vkEnumerateInstanceExtensionProperties && vk.vkEnumerateInstanceLayerProperties)
        return 0;
    tarn_vk_library_unload();
    return -1;
}

void tarn_vk_instance_functions_load(VkInstance instance) {
    const auto find = [&](const char* name) { return vk.vkGetInstanceProcAddr(instance, name); };
    TARN_VK_INSTANCE_FUNCTIONS(RESOLVE)
}

void tarn_vk_device_functions_load(VkDevice device) {
    // Pointers found this way are valid for this device alone, so another device needs another
    // load.
    const auto find = [&](const char* name) { return vk.vkGetDeviceProcAddr(device, name); };
    TARN_VK_DEVICE_FUNCTIONS(RESOLVE)
}

int tarn_vk_library_unload() {
    library.close();
    // The pointers lead into the closed library, so none may stay.
    vk = {};
    return 0;
}

const char* tarn_vk_result_name(VkResult result) {
    switch (result) {
    case VK_SUCCESS: return "VK_SUCCESS";
    case VK_ERROR_OUT_OF_DEVICE_MEMORY: return "VK_ERROR_OUT_OF_DEVICE_MEMORY";
    case VK_ERROR_INITIALIZATION_FAILED: return "VK_ERROR_INITIALIZATION_FAILED";
    case VK_ERROR_DEVICE_LOST: return "VK_ERROR_DEVICE_LOST";
    case VK_ERROR_MEMORY_MAP_FAILED: return "VK_ERROR_MEMORY_MAP_FAILED";
    case VK_ERROR_UNKNOWN: return "VK_ERROR_UNKNOWN";
    case VK_ERROR_OUT_OF_POOL_MEMORY: return "VK_ERROR_OUT_OF_POOL_MEMORY";
    default: return "unknown error code";
    }
}
