/*
 * Creates and handles device memory for the rest of the engine, filling in the context's device
 * and choosing between the buffer and image tables. The creators turn a tensor's shape into an
 * allocation and meet in tarn_vk_memory_create; later calls go through the table that the object
 * carries. The context's device must therefore be the one that the object was made on.
 */
#include "engine/vulkan/memory.h"

#include "engine/vulkan/context.h"

VkFormat tarn_vk_format(TarnDataType type) {
    switch (type) {
    case TarnDataType::f32: return VK_FORMAT_R32G32B32A32_SFLOAT;
    case TarnDataType::f16: return VK_FORMAT_R16G16B16A16_SFLOAT;
    // Four 8-bit lanes share one 32-bit word, so a texel has a single component.
    case TarnDataType::u8: return VK_FORMAT_R32_UINT;
    case TarnDataType::i32: return VK_FORMAT_R32G32B32A32_SINT;
    case TarnDataType::i16: return VK_FORMAT_R16G16B16A16_UINT;
    default: return VK_FORMAT_UNDEFINED;
    }
}

TarnVkMemory* tarn_vk_memory_create(const TarnVkMemoryTable& kind, VkFormat format, const TarnVkAllocation& wanted) {
    // Owned from the start, so that a failed allocation releases whatever part was made.
    OwnedVkMemory memory(kind.create());
    if (!memory) return nullptr;
    memory->owned = 1;
    // Has to come before the allocation, which refuses an image without a format.
    memory->format = format;
    return kind.allocate(memory.get(), tarn_vk_context().device, wanted) ? nullptr : memory.release();
}

TarnVkMemory* tarn_vk_tensor_memory_create(uint32_t dimensionality, TarnVkSize extent, TarnDataType type) {
    const bool image = tarn_vk_uses_images();
    // An image counts texels and a buffer elements: 5 × 3 with 6 channels is two blocks, so an
    // image of 5 × 3 × 2, or a buffer of 5 × 3 × 8 = 120 elements.
    extent.z = capped_product(vk_blocks(extent.z), image ? 1 : vk_lanes);
    return tarn_vk_memory_create(image ? tarn_vk_image_table : tarn_vk_buffer_table, tarn_vk_format(type),
                                 {dimensionality, extent, element_size(type)});
}

TarnVkMemory* tarn_vk_packed_image_create(uint32_t dimensionality, TarnVkSize extent, TarnDataType type) {
    extent.z = vk_blocks(extent.z);
    return tarn_vk_memory_create(tarn_vk_image_table, VK_FORMAT_R32G32B32A32_UINT,
                                 {dimensionality, extent, element_size(type)});
}

TarnVkMemory* tarn_vk_buffer_create(uint32_t elements, TarnDataType type, TarnVkHostUse use) {
    return tarn_vk_memory_create(tarn_vk_buffer_table, tarn_vk_format(type), {1, {elements}, element_size(type), use});
}

void tarn_vk_memory_destroy(TarnVkMemory* memory) {
    if (memory) memory->table->release(memory, tarn_vk_context().device.handle);
}

void* tarn_vk_memory_map(TarnVkMemory* memory) { return memory->table->map(memory, tarn_vk_context().device.handle); }
void tarn_vk_memory_unmap(TarnVkMemory* memory) { memory->table->unmap(memory, tarn_vk_context().device.handle); }

void tarn_vk_memory_set_usage(TarnVkMemory* memory, TarnVkUsage usage) {
    memory->table->set_usage(memory, usage > TarnVkUsage::written ? TarnVkUsage::read : usage);
}
