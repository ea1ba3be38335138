// Memory on the device: a buffer or an image, behind one table of functions.
//
//     TarnVkMemory* memory = tarn_vk_buffer_table.create();
//     VkResult result = memory->table->allocate(memory, device, {3, {5, 3, 8}, sizeof(float)});
//     memory->table->release(memory, device.handle);                     // also after a failure
//
// Most code wants memory.h, which chooses the kind.
#pragma once
#include "engine/vulkan/device.h"

struct TarnVkMemory;

// What the next pipeline or dispatch does with an object. The mark belongs to the object, not to a binding.
enum class TarnVkUsage : uint32_t { constant, read, written };
enum class TarnVkBindingKind : uint32_t { buffer_read, buffer_written, image_read, image_written, image_constant };

// What the host does with a buffer. One that it reads lies in cached memory where there is such: a phone's other kinds
// take many times as long. What it writes there may never reach the device.
enum class TarnVkHostUse { none, writes, reads };

struct TarnVkAllocation {
    uint32_t dimensionality;          // of an image
    TarnVkSize extent;                // an image's texels; a buffer's elements, as a product
    uint32_t element_size;            // bytes
    TarnVkHostUse host_use = TarnVkHostUse::none;         // images: none
};

struct TarnVkMemoryTable {
    TarnVkMemory* (*create)();                                                      // null: no memory
    // What is beyond the device's limits, or fits none of its kinds of memory, is out of device memory.
    VkResult (*allocate)(TarnVkMemory*, const TarnVkDevice&, const TarnVkAllocation&);
    void* (*map)(TarnVkMemory*, VkDevice);         // shows all that the device has done by now; null: failed
    void (*unmap)(TarnVkMemory*, VkDevice);
    void (*release)(TarnVkMemory*, VkDevice);
    void (*set_usage)(TarnVkMemory*, TarnVkUsage);
};
extern const TarnVkMemoryTable tarn_vk_buffer_table, tarn_vk_image_table;

struct TarnVkMemory {
    const TarnVkMemoryTable* table;
    uint32_t owned;
    VkFormat format;                  // of an image: set before it is allocated
    TarnVkBindingKind kind;
    VkDeviceMemory memory;
    bool is_coherent;                 // else the host's cache has to be told of what the device writes
    void* host;                       // while it is mapped

    VkBuffer buffer;
    uint32_t size;                    // bytes

    VkImage image;
    VkImageView view;
    VkImageLayout layout;             // after the commands recorded so far
    uint32_t dimensionality;
    TarnVkSize extent;

    bool is_image() const { return table == &tarn_vk_image_table; }
};
