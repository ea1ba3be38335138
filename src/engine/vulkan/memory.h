// Where tensors lie on the device, and the buffers through which the host reaches them.
//
// Channels come in blocks of four lanes. A tensor is W × H × slices of such texels, and slice (n × C4 + c / 4) × D + d
// holds channel c in lane c % 4: as a 3-D image, or as a buffer in the order slice, row, column, lane. The spare lanes
// of a last block hold anything.
//
//     TarnVkMemory* tensor = tarn_vk_tensor_memory_create(3, {width, height, 4 * slices}, TarnDataType::f16);
//     tarn_vk_memory_destroy(tensor);
//
// All of this needs an attached net. Creations give null when there is no memory, or the device's limits are too small.
#pragma once
#include <memory>

#include "engine/net_block.h"
#include "engine/vulkan/memory_object.h"

// In the context's mode; the third extent counts channels.
TarnVkMemory* tarn_vk_tensor_memory_create(uint32_t dimensionality, TarnVkSize extent, TarnDataType type);
// An image whose texels are four words, whatever the type.
TarnVkMemory* tarn_vk_packed_image_create(uint32_t dimensionality, TarnVkSize extent, TarnDataType type);
// One that the host can map.
TarnVkMemory* tarn_vk_buffer_create(uint32_t elements, TarnDataType type, TarnVkHostUse use = TarnVkHostUse::writes);
TarnVkMemory* tarn_vk_memory_create(const TarnVkMemoryTable& kind, VkFormat format, const TarnVkAllocation& wanted);
VkFormat tarn_vk_format(TarnDataType type);               // of a texel; undefined for an unknown type

void tarn_vk_memory_destroy(TarnVkMemory* memory);        // nothing for null
inline void tarn_vk_buffer_destroy(TarnVkMemory* buffer) { tarn_vk_memory_destroy(buffer); }
struct TarnVkMemoryDestroyer {
    void operator()(TarnVkMemory* memory) const { tarn_vk_memory_destroy(memory); }
};
using OwnedVkMemory = std::unique_ptr<TarnVkMemory, TarnVkMemoryDestroyer>;

void* tarn_vk_memory_map(TarnVkMemory* memory);           // null: failed
void tarn_vk_memory_unmap(TarnVkMemory* memory);
void tarn_vk_memory_set_usage(TarnVkMemory* memory, TarnVkUsage usage);           // unknown ones count as read
inline uint32_t tarn_vk_image_width(const TarnVkMemory* image) { return image->extent.x; }
inline uint32_t tarn_vk_image_height(const TarnVkMemory* image) { return image->extent.y; }
