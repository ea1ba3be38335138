/*
 * Stands between the engine and the real Vulkan loader: it counts calls and objects, makes a
 * chosen call fail and changes what the device tells of itself. The engine's lookups end in
 * find(), which gives either a function written here or a plain Watched::call; most of the former
 * change their arguments or answers and then go through Watched too. Everything shares
 * vulkan_stand_in, whose settings are read at each call, so a setting has to stay the same from
 * the making of an object to its end. What the engine does wrong is added to the errors there.
 */
#include "vulkan.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <span>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "engine/vulkan/functions.h"

VulkanStandIn vulkan_stand_in;

namespace {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool may_validate = false;                      // the layer leaks
#else
constexpr bool may_validate = true;
#endif
// 268435456 bytes. A larger request is refused before it reaches the driver.
constexpr VkDeviceSize all_memory = 256 << 20;            // bytes that one allocation may ask for
// The real kind has index 0, so index 1 is free for the made-up one. It has to be turned back into
// 0 before the driver sees it.
constexpr uint32_t stale_kind = 1;                        // of memory; the machine's device has one kind

VulkanStandIn& self = vulkan_stand_in;

void* open_loader() {
    // Has to come before the first instance is made, because the loader picks its drivers then.
    // The last argument keeps a value that is already set.
    setenv("VK_LOADER_DRIVERS_SELECT", "lvp*", false);    // the same device everywhere, unless the caller names another
    setenv("NODEVICE_SELECT", "1", false);
    void* const loader = dlopen("libvulkan.so.1", RTLD_NOW);
    // Loading the layer, or the driver, takes longer than most tests. An instance that stays keeps the driver.
    if (loader && may_validate) dlopen("libVkLayer_khronos_validation.so", RTLD_NOW);
    const auto info = vk_record<VkInstanceCreateInfo>(VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO);
    static VkInstance kept;
    // Called directly and not through Watched, so the kept instance shows in no count.
    if (loader) reinterpret_cast<PFN_vkCreateInstance>(dlsym(loader, "vkCreateInstance"))(&info, nullptr, &kept);
    return loader;
}
void* loader() {
    // Opened at the first use and only once, even with several threads. A failure is kept as null.
    static void* const library = open_loader();
    return library;
}
// The way round Watched: such a call isn't counted and can't be made to fail.
#define REAL(name) reinterpret_cast<PFN_##name>(dlsym(loader(), #name))

// Exactly one call fails, the one whose number matches. The count is raised before the comparison,
// so with calls at 0 a failing_call of 1 picks the very next call. The name is kept, so that a
// test can say which function it was.
bool fails_now(const char* function) {
    const bool fails = ++self.calls == self.failing_call;
    if (fails) self.failed_function = function;
    return fails;
}

// A function of the library, counted. `Name` makes each one a type of its own.
template <class Name, class Function> struct Watched;
// Takes the function's type apart, so that call() has the same signature and its address can stand
// in for the real function's.
template <class Name, class Result, class... Arguments> struct Watched<Name, Result (*)(Arguments...)> {
    // The view is of a whole string literal, so name.data() ends in a zero, as dlsym needs.
    static constexpr std::string_view name = Name{}();
    // Told by the start of the name: vkAllocateMemory creates, vkFreeMemory destroys. A call
    // counts as one object however many handles it fills.
    static constexpr bool creates = name.starts_with("vkCreate") || name.starts_with("vkAllocate");
    static constexpr bool destroys = name.starts_with("vkDestroy") || name.starts_with("vkFree");

    static Result call(Arguments... arguments) {
        // Every Name makes a class of its own, so each function has its own pointer here, looked
        // up at its first call.
        static const auto real = reinterpret_cast<Result (*)(Arguments...)>(dlsym(loader(), name.data()));
        if constexpr (destroys) {
            // Goes down without a look at the handle, which destroy_pipeline() relies on.
            --self.objects;
            return real(arguments...);
        } else if constexpr (std::is_same_v<Result, VkResult>) {
            // Only functions that return a VkResult take a number and can fail. The destroying
            // ones were dealt with above, and the rest have no way to report a failure.
            const bool fails = fails_now(name.data());
            // A wait that fails has lost its device, so nothing runs any more.
            const VkResult result = !fails || name == "vkWaitForFences" ? real(arguments...) : VK_SUCCESS;
            // Whatever the real wait returned, the caller sees this error. Other functions weren't
            // called at all, so there is nothing to undo.
            if (fails) return VK_ERROR_OUT_OF_DEVICE_MEMORY;
            // Only VK_SUCCESS, which is 0, counts as a creation.
            if (creates && !result) ++self.objects, ++self.creations;
            if (name == "vkQueueSubmit") ++self.submissions;
            return result;
        } else {
            return real(arguments...);
        }
    }
};
#define NAMED(name) \
    struct Name_##name { \
        constexpr const char* operator()() const { return #name; } \
    };
// Makes one type for each function that the engine's lists name. WATCHED() works only for these,
// so a function that is to be watched has to be in one of the lists.
TARN_VK_GLOBAL_FUNCTIONS(NAMED) TARN_VK_INSTANCE_FUNCTIONS(NAMED) TARN_VK_DEVICE_FUNCTIONS(NAMED)
#define WATCHED(name) Watched<Name_##name, PFN_##name>::call

VkBool32 report(VkDebugUtilsMessageSeverityFlagBitsEXT, VkDebugUtilsMessageTypeFlagsEXT,
                const VkDebugUtilsMessengerCallbackDataEXT* message, void*) {
    std::fprintf(stderr, "%s\n", message->pMessage);
    ++self.errors;
    // Tells the layer to carry on with the call that brought the message, so one run can report
    // several errors.
    return VK_FALSE;
}

VkDebugUtilsMessengerEXT messenger;                       // of the one instance that the engine has at a time
// The functions of an extension are asked of the instance, since the loader needn't export them.
// The macro expects a variable called instance where it is used.
#define OF_INSTANCE(name) reinterpret_cast<PFN_##name>(REAL(vkGetInstanceProcAddr)(instance, #name))

VkResult create_instance(const VkInstanceCreateInfo* wanted, const VkAllocationCallbacks*, VkInstance* made) {
    // A dry run goes without the layer: it records work with no pipeline bound, which the layer
    // would report.
    if (!may_validate || !self.settings.validates || self.settings.is_dry)
        return WATCHED(vkCreateInstance)(wanted, nullptr, made);
    const char* const layer = "VK_LAYER_KHRONOS_validation";
    // The first is for the messenger, the second for the choice of checks. The engine's own
    // extensions follow them.
    std::vector<const char*> extensions = {"VK_EXT_debug_utils", "VK_EXT_validation_features"};
    for (uint32_t i = 0; i < wanted->enabledExtensionCount; ++i)
        extensions.push_back(wanted->ppEnabledExtensionNames[i]);
    const auto hazards = VK_VALIDATION_FEATURE_ENABLE_SYNCHRONIZATION_VALIDATION_EXT;
    const auto cache = VK_VALIDATION_FEATURE_DISABLE_SHADER_VALIDATION_CACHE_EXT;     // a file that tests would share
    const VkValidationFeaturesEXT checks = {VK_STRUCTURE_TYPE_VALIDATION_FEATURES_EXT, nullptr, 1, &hazards, 1, &cache};
    VkInstanceCreateInfo info = *wanted;
    info.pNext = &checks;
    info.enabledLayerCount = 1;
    info.ppEnabledLayerNames = &layer;
    info.enabledExtensionCount = uint32_t(extensions.size());
    // Taken after the last push_back, which may have moved the array.
    info.ppEnabledExtensionNames = extensions.data();
    if (const VkResult result = WATCHED(vkCreateInstance)(&info, nullptr, made)) return result;

    // Named this way for OF_INSTANCE below.
    const VkInstance instance = *made;
    auto listener =
        vk_record<VkDebugUtilsMessengerCreateInfoEXT>(VK_STRUCTURE_TYPE_DEBUG_UTILS_MESSENGER_CREATE_INFO_EXT);
    // Only errors found by validation reach report(), so warnings don't raise the count.
    listener.messageSeverity = VK_DEBUG_UTILS_MESSAGE_SEVERITY_ERROR_BIT_EXT;
    listener.messageType = VK_DEBUG_UTILS_MESSAGE_TYPE_VALIDATION_BIT_EXT;
    listener.pfnUserCallback = report;
    return OF_INSTANCE(vkCreateDebugUtilsMessengerEXT)(instance, &listener, nullptr, &messenger);
}

void destroy_instance(VkInstance instance, const VkAllocationCallbacks*) {
    // The messenger belongs to the instance and has to go first. It is null if the instance was
    // made without the layer, and it is cleared below so that the next instance doesn't destroy it
    // again.
    if (messenger) OF_INSTANCE(vkDestroyDebugUtilsMessengerEXT)(instance, messenger, nullptr);
    messenger = VK_NULL_HANDLE;
    WATCHED(vkDestroyInstance)(instance, nullptr);
}

void get_properties(VkPhysicalDevice physical, VkPhysicalDeviceProperties* properties) {
    REAL(vkGetPhysicalDeviceProperties)(physical, properties);
    // A setting of 0 keeps the device's own value; any other replaces it. Only the answer changes:
    // with max_invocations at 128 the engine is told 128, whatever the device can do.
    const auto say = [](uint32_t& truth, uint32_t setting) { truth = setting ? setting : truth; };
    VkPhysicalDeviceLimits& limits = properties->limits;
    say(properties->vendorID, self.settings.vendor);
    say(limits.maxImageDimension3D, self.settings.max_image_dim3d);
    say(limits.maxComputeWorkGroupInvocations, self.settings.max_invocations);
    say(limits.maxPerStageDescriptorStorageBuffers, self.settings.max_storage_buffers);
    for (int i = 0; i < 3; ++i) say(limits.maxComputeWorkGroupSize[i], self.settings.max_group_size[i]);
}

void get_features(VkPhysicalDevice physical, VkPhysicalDeviceFeatures2* features) {
    REAL(vkGetPhysicalDeviceFeatures2)(physical, features);           // the library exports it by this name only
}

// An old library lists none.
VkResult instance_extensions(const char* layer, uint32_t* count, VkExtensionProperties* list) {
    const VkResult result = WATCHED(vkEnumerateInstanceExtensionProperties)(layer, count, list);
    // Done after the real call, so the answer is none both when only the count is asked for and
    // when the list is.
    if (self.settings.is_old) *count = 0;
    return result;
}

VkResult device_extensions(VkPhysicalDevice physical, const char* layer, uint32_t* count, VkExtensionProperties* list) {
    const VkResult result = WATCHED(vkEnumerateDeviceExtensionProperties)(physical, layer, count, list);
    if (self.settings.is_old) *count = 0;
    return result;
}

// The machine's device has one family, which does the work of both that are told of. Only the second may compute.
void get_families(VkPhysicalDevice physical, uint32_t* count, VkQueueFamilyProperties* families) {
    REAL(vkGetPhysicalDeviceQueueFamilyProperties)(physical, count, families);
    // Comes before the copy below, so that both families lack timestamps.
    if (families && self.settings.lacks_timestamps) families[0].timestampValidBits = 0;
    if (!self.settings.has_transfer_family) return;
    *count = 2;
    if (!families) return;
    // The copy has to be made before the first family loses its other flags. The array needs room
    // for two, which a caller has if it first asked for the count.
    families[1] = families[0];
    families[0].queueFlags = VK_QUEUE_TRANSFER_BIT;
}

VkResult create_device(VkPhysicalDevice physical, const VkDeviceCreateInfo* wanted, const VkAllocationCallbacks*,
                       VkDevice* made) {
    VkDeviceCreateInfo info = *wanted;
    // Only the first entry is copied, so the engine has to ask for a single one.
    VkDeviceQueueCreateInfo queue = info.pQueueCreateInfos[0];
    // The engine knows the computing family as 1, the driver as 0. The exchange puts in 0 and
    // gives back what the engine chose: 1 adds nothing, and 0 adds an error, as that family is
    // said only to transfer.
    if (self.settings.has_transfer_family) self.errors += std::exchange(queue.queueFamilyIndex, 0) != 1;
    info.pQueueCreateInfos = &queue;
    return WATCHED(vkCreateDevice)(physical, &info, nullptr, made);
}

void get_queue(VkDevice device, uint32_t family, uint32_t index, VkQueue* queue) {
    // Both families that were told of are the real family 0.
    REAL(vkGetDeviceQueue)(device, self.settings.has_transfer_family ? 0 : family, index, queue);
}

VkResult create_command_pool(VkDevice device, const VkCommandPoolCreateInfo* wanted, const VkAllocationCallbacks*,
                             VkCommandPool* made) {
    VkCommandPoolCreateInfo info = *wanted;
    // The same translation and check as for the device: a pool for family 1 is made for family 0.
    if (self.settings.has_transfer_family) self.errors += std::exchange(info.queueFamilyIndex, 0) != 1;
    return WATCHED(vkCreateCommandPool)(device, &info, nullptr, made);
}

void get_memory_kinds(VkPhysicalDevice physical, VkPhysicalDeviceMemoryProperties* kinds) {
    REAL(vkGetPhysicalDeviceMemoryProperties)(physical, kinds);
    // Leaves at most the device-local flag, so no kind can be mapped by the host as far as the
    // engine knows.
    if (self.settings.lacks_host_memory)
        for (VkMemoryType& kind : kinds->memoryTypes) kind.propertyFlags &= VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT;
    if (!self.settings.has_stale_cache) return;
    // Splits the one real kind in two: kind 0 loses its cached flag, and kind 1, copied before
    // that, loses the coherent one. An engine that prefers cached memory for reading then takes
    // kind 1 and has to invalidate it.
    kinds->memoryTypes[stale_kind] = kinds->memoryTypes[0];
    kinds->memoryTypes[0].propertyFlags &= ~VK_MEMORY_PROPERTY_HOST_CACHED_BIT;
    kinds->memoryTypes[stale_kind].propertyFlags &= ~VK_MEMORY_PROPERTY_HOST_COHERENT_BIT;
    kinds->memoryTypeCount = stale_kind + 1;
}

void get_buffer_needs(VkDevice device, VkBuffer buffer, VkMemoryRequirements* needs) {
    REAL(vkGetBufferMemoryRequirements)(device, buffer, needs);
    // Without this no buffer could be put in the made-up kind. A mask of 1 becomes 1 | 2 = 3.
    if (self.settings.has_stale_cache) needs->memoryTypeBits |= 1 << stale_kind;
}

// What the host sees of memory that isn't coherent: the bytes of the last invalidation.
struct StaleCache {
    // The copy that the engine gets as its mapped memory. It is as long as the allocation.
    std::vector<std::byte> seen;
    // Where the driver mapped the memory; null until map_memory() has run.
    void* real;
};
std::mutex caches_mutex;
std::map<VkDeviceMemory, StaleCache> caches;

// The lock covers only the search. The pointer stays good after it, because a std::map doesn't
// move its entries when others come and go; it ends when this memory is freed.
StaleCache* cache_of(VkDeviceMemory memory) {
    const std::lock_guard lock(caches_mutex);
    const auto found = caches.find(memory);
    return found == caches.end() ? nullptr : &found->second;
}

VkResult map_memory(VkDevice device, VkDeviceMemory memory, VkDeviceSize offset, VkDeviceSize size,
                    VkMemoryMapFlags flags, void** bytes) {
    const VkResult result = WATCHED(vkMapMemory)(device, memory, offset, size, flags, bytes);
    StaleCache* const cache = cache_of(memory);
    // Swaps the pointers: the engine gets the copy, and the driver's address is kept for
    // invalidate() to read from.
    if (!result && cache) cache->real = std::exchange(*bytes, cache->seen.data());
    return result;
}

VkResult invalidate(VkDevice device, uint32_t count, const VkMappedMemoryRange* ranges) {
    // A failed invalidation leaves the copy as it was, so the engine keeps seeing old bytes.
    if (const VkResult result = WATCHED(vkInvalidateMappedMemoryRanges)(device, count, ranges)) return result;
    for (uint32_t i = 0; i < count; ++i)
        if (StaleCache* const cache = cache_of(ranges[i].memory))
            std::memcpy(cache->seen.data(), cache->real, cache->seen.size());
    return VK_SUCCESS;
}

void free_memory(VkDevice device, VkDeviceMemory memory, const VkAllocationCallbacks*) {
    {
        // The entry goes before the memory does. Once the handle is freed, the driver may give it
        // to another thread's allocation, whose new entry would then be erased instead.
        const std::lock_guard lock(caches_mutex);
        caches.erase(memory);
    }
    WATCHED(vkFreeMemory)(device, memory, nullptr);
}

VkResult allocate_memory(VkDevice device, const VkMemoryAllocateInfo* wanted, const VkAllocationCallbacks*,
                         VkDeviceMemory* memory) {
    VkMemoryAllocateInfo info = *wanted;
    // One bit for each kind, by the index that the engine uses: full_kinds = 2 makes kind 1 full,
    // as 2 >> 1 & 1 is 1. It has to be read before the index is changed below.
    const bool is_full = self.settings.full_kinds >> info.memoryTypeIndex & 1;
    // Refused as a full device would do, but without taking a number in the count of calls.
    if (is_full || info.allocationSize > all_memory) return VK_ERROR_OUT_OF_DEVICE_MEMORY;
    // Remembers whether the made-up kind was asked for and puts in the real index 0. Without the
    // setting the index isn't touched.
    const bool is_stale = self.settings.has_stale_cache && std::exchange(info.memoryTypeIndex, 0) == stale_kind;
    if (const VkResult result = WATCHED(vkAllocateMemory)(device, &info, nullptr, memory)) return result;
    void* bytes = nullptr;
    // Fills new memory with 0xff, so that code which counts on zeros shows itself. Memory that
    // can't be mapped stays as it is. It is unmapped again because Vulkan lets memory be mapped
    // only once at a time.
    if (REAL(vkMapMemory)(device, *memory, 0, VK_WHOLE_SIZE, 0, &bytes) == VK_SUCCESS) {
        std::memset(bytes, 0xff, info.allocationSize);
        REAL(vkUnmapMemory)(device, *memory);
    }
    const std::lock_guard lock(caches_mutex);
    // The copy starts with the same bytes, so a read without an invalidation shows 0xff and not
    // the results.
    if (is_stale) caches[*memory] = {std::vector(info.allocationSize, std::byte{0xff}), nullptr};
    return VK_SUCCESS;
}

VkResult create_set_layout(VkDevice device, const VkDescriptorSetLayoutCreateInfo* info, const VkAllocationCallbacks*,
                           VkDescriptorSetLayout* made) {
    const std::span bindings(info->pBindings, info->bindingCount);
    const auto buffers =
        std::ranges::count(bindings, VK_DESCRIPTOR_TYPE_STORAGE_BUFFER, &VkDescriptorSetLayoutBinding::descriptorType);
    // Checks the engine against the limit that get_properties() told of: with a limit of 4, a
    // layout with 5 storage buffers adds an error. Without a setting nothing is checked.
    self.errors += self.settings.max_storage_buffers && buffers > self.settings.max_storage_buffers;
    return WATCHED(vkCreateDescriptorSetLayout)(device, info, nullptr, made);
}

VkResult create_cache(VkDevice device, const VkPipelineCacheCreateInfo* info, const VkAllocationCallbacks*,
                      VkPipelineCache* made) {
    // Lets a test see whether the engine handed over saved data, and how much.
    self.cache_size = info->initialDataSize;
    return WATCHED(vkCreatePipelineCache)(device, info, nullptr, made);
}

VkResult create_pipelines(VkDevice device, VkPipelineCache cache, uint32_t count,
                          const VkComputePipelineCreateInfo* info, const VkAllocationCallbacks*, VkPipeline* made) {
    // Shows the test the constants that the pipeline is specialized with, so with this setting the
    // stage has to have some.
    if (self.settings.on_pipeline)
        self.settings.on_pipeline(static_cast<const uint32_t*>(info->stage.pSpecializationInfo->pData));
    if (!self.settings.is_dry) return WATCHED(vkCreateComputePipelines)(device, cache, count, info, nullptr, made);
    // The real function is skipped in a dry run, so the numbering, the failure and the counts that
    // Watched would have seen to are done here. The handle made below is only an address that
    // isn't null; it must never reach the driver.
    if (fails_now("vkCreateComputePipelines")) return VK_ERROR_OUT_OF_DEVICE_MEMORY;
    ++self.objects, ++self.creations;
    *made = reinterpret_cast<VkPipeline>(&self);
    return VK_SUCCESS;
}

void destroy_pipeline(VkDevice device, VkPipeline pipeline, const VkAllocationCallbacks*) {
    // Vulkan ignores a null handle, but Watched still lowers the count, which balances the
    // creation in a dry run.
    WATCHED(vkDestroyPipeline)(device, self.settings.is_dry ? VK_NULL_HANDLE : pipeline, nullptr);
}

void bind_pipeline(VkCommandBuffer commands, VkPipelineBindPoint point, VkPipeline pipeline) {
    // Keeps the made-up handle from the driver. The commands are then recorded without a pipeline,
    // which is why submit() must not run them.
    if (!self.settings.is_dry) WATCHED(vkCmdBindPipeline)(commands, point, pipeline);
}

VkResult submit(VkQueue queue, uint32_t count, const VkSubmitInfo* batches, VkFence fence) {
    // With no batches nothing runs, but the fence is still signalled, so the engine's wait for it
    // ends as usual.
    return WATCHED(vkQueueSubmit)(queue, self.settings.is_dry ? 0 : count, batches, fence);
}

VkResult get_query_results(VkDevice device, VkQueryPool pool, uint32_t first, uint32_t count, size_t size, void* data,
                           VkDeviceSize stride, VkQueryResultFlags flags) {
    // No timestamp was ever written in a dry run, so a query that waits for one might not return.
    if (self.settings.is_dry) return VK_NOT_READY;
    return WATCHED(vkGetQueryPoolResults)(device, pool, first, count, size, data, stride, flags);
}

void write_timestamp(VkCommandBuffer commands, VkPipelineStageFlagBits stage, VkQueryPool pool, uint32_t query) {
    // An engine that was told of no timestamps shouldn't write any.
    self.errors += self.settings.lacks_timestamps;
    WATCHED(vkCmdWriteTimestamp)(commands, stage, pool, query);
}

// Declared ahead, as the table in find() names it and it calls find() itself.
PFN_vkVoidFunction get_device_function(VkDevice, const char* name);

// The first entry of a name counts.
PFN_vkVoidFunction find(std::string_view name) {
// Ends in a comma, so that the lists of the engine's functions can be expanded into the table one
// after another.
#define ENTRY(name, function) {#name, reinterpret_cast<PFN_vkVoidFunction>(function)},
#define PASSED_ON(name) ENTRY(name, &WATCHED(name))
    // Built once, at the first lookup. The keys view string literals, so they last as long as the
    // program.
    static const std::map<std::string_view, PFN_vkVoidFunction> functions = {
        ENTRY(vkCreateInstance, create_instance)
        ENTRY(vkDestroyInstance, destroy_instance)
        ENTRY(vkGetDeviceProcAddr, get_device_function)
        ENTRY(vkGetPhysicalDeviceProperties, get_properties)
        ENTRY(vkGetPhysicalDeviceFeatures2KHR, get_features)
        ENTRY(vkEnumerateInstanceExtensionProperties, instance_extensions)
        ENTRY(vkEnumerateDeviceExtensionProperties, device_extensions)
        ENTRY(vkGetPhysicalDeviceQueueFamilyProperties, get_families)
        ENTRY(vkCreateDevice, create_device)
        ENTRY(vkGetDeviceQueue, get_queue)
        ENTRY(vkCreateCommandPool, create_command_pool)
        ENTRY(vkGetPhysicalDeviceMemoryProperties, get_memory_kinds)
        ENTRY(vkGetBufferMemoryRequirements, get_buffer_needs)
        ENTRY(vkAllocateMemory, allocate_memory)
        ENTRY(vkMapMemory, map_memory)
        ENTRY(vkInvalidateMappedMemoryRanges, invalidate)
        ENTRY(vkFreeMemory, free_memory)
        ENTRY(vkCreateDescriptorSetLayout, create_set_layout)
        ENTRY(vkCreatePipelineCache, create_cache)
        ENTRY(vkCreateComputePipelines, create_pipelines)
        ENTRY(vkDestroyPipeline, destroy_pipeline)
        ENTRY(vkCmdBindPipeline, bind_pipeline)
        ENTRY(vkQueueSubmit, submit)
        ENTRY(vkGetQueryPoolResults, get_query_results)
        ENTRY(vkCmdWriteTimestamp, write_timestamp)
        TARN_VK_GLOBAL_FUNCTIONS(PASSED_ON) TARN_VK_INSTANCE_FUNCTIONS(PASSED_ON) TARN_VK_DEVICE_FUNCTIONS(PASSED_ON)};
    // An old library has neither the version query nor the functions with a 2 at the end, such as
    // vkGetPhysicalDeviceFeatures2KHR. This is checked before the table, which would find them.
    const bool is_new = name == "vkEnumerateInstanceVersion" || name.ends_with("2") || name.ends_with("2KHR");
    if (self.settings.is_old && is_new) return nullptr;
    const auto found = functions.find(name);
    // A name that isn't in the table goes to the loader's own function, unwatched, or to null if
    // it has none. The name has to end in a zero, as it does in what both callers pass.
    return found != functions.end() ? found->second
                                    : reinterpret_cast<PFN_vkVoidFunction>(dlsym(loader(), name.data()));
}

// Takes the same way as a lookup by instance; otherwise functions asked of the device would go
// unwatched.
PFN_vkVoidFunction get_device_function(VkDevice, const char* name) { return find(name); }
}

// On a machine without Vulkan it has no functions.
extern "C" __attribute__((visibility("default")))
PFN_vkVoidFunction vkGetInstanceProcAddr(VkInstance, const char* name) {
    // Asked first, because all the functions that find() gives out need the loader.
    return loader() ? find(name) : nullptr;
}
