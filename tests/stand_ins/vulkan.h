// The libvulkan.so that tests and benchmarks find: it passes every call on to the machine's own library, and watches.
//
//     vulkan_stand_in.settings = {.vendor = 0x13B5};         // while no net is attached
//     vulkan_stand_in.fail_after(3);
//
// New device memory is full of NaN. Most tests want support/test_gpu.h.
#pragma once
#include <atomic>
#include <cstdint>

struct VulkanStandIn {
    // What the device says of itself; 0: the truth.
    struct Settings {
        uint32_t vendor = 0;
        uint32_t max_image_dim3d = 0;
        uint32_t max_invocations = 0, max_group_size[3] = {};
        uint32_t max_storage_buffers = 0;                 // of a shader
        bool is_old = false;                              // of Vulkan 1.0, without any extension
        bool has_transfer_family = false;                 // apart from the one that computes, and listed before it
        bool lacks_timestamps = false;
        bool lacks_host_memory = false;                   // no kind of memory can be mapped
        bool has_stale_cache = false;                     // cached memory isn't coherent, coherent memory isn't cached
        uint32_t full_kinds = 0;                          // of memory, a bit for each
        bool is_dry = false;                              // compiles and runs nothing, and isn't validated
        bool validates = true;                            // with the validation layer, but never under a sanitizer
        void (*on_pipeline)(const uint32_t* constants) = nullptr;
    } settings;

    std::atomic<int> calls;                               // of the functions that can fail
    std::atomic<int> failing_call;
    std::atomic<const char*> failed_function;             // the latest
    std::atomic<int> objects, creations, submissions;     // objects: those alive
    std::atomic<size_t> cache_size;                       // bytes that the last pipeline cache began with
    std::atomic<int> errors;                              // that the validation layer has printed, or this has seen

    void fail_after(int good_calls) { failing_call = calls + good_calls + 1; }
    bool has_failed() const { return calls >= failing_call; }
};

extern __attribute__((visibility("default"))) VulkanStandIn vulkan_stand_in;
