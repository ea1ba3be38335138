// Copies between the host's memory and buffers that it can map.
//
//     tarn_vk_memory_write(staging, pixels, {.w = 6, .h = 4, .c = 3, .n = 2}, TarnDataType::u8);
//
// The host's side is dense. False: the buffer is too small, or can't be mapped.
#pragma once
#include "engine/vulkan/memory.h"

struct TarnVkHostShape {
    uint32_t w, h, c, n = 1;

    // Elements in a staging buffer. Each item begins where whole blocks of channels would have ended; on the way out,
    // rows are whole words of bytes too.
    uint32_t written_item() const { return capped_product(w, h, vk_lanes, vk_blocks(c)); }
    uint32_t read_row() const { return capped_product(vk_lanes, vk_blocks(w)); }
    uint32_t read_item() const { return capped_product(read_row(), h, vk_lanes, vk_blocks(c)); }
};

bool tarn_vk_memory_write(TarnVkMemory* staging, const void* from, TarnVkHostShape shape, TarnDataType type);
bool tarn_vk_memory_read(TarnVkMemory* staging, void* to, TarnVkHostShape shape, TarnDataType type);

// Planes of 32-bit words to blocks of four lanes, and back; the third extent counts channels. Only the device knows how
// it tiles an image, so those are copied by it, with the commands of that record.
bool tarn_vk_memory_pack_c4(TarnVkMemory* memory, const void* from, TarnVkSize extent, uint32_t record);
bool tarn_vk_memory_unpack_c4(void* to, TarnVkMemory* memory, TarnVkSize extent, uint32_t record);

// Runs use(bytes) while a buffer of at least `size` bytes is mapped.
template <class Use> bool with_mapped(TarnVkMemory* buffer, uint32_t size, Use&& use) {
    if (buffer->is_image() || size > buffer->size) return false;
    std::byte* const bytes = static_cast<std::byte*>(tarn_vk_memory_map(buffer));
    if (!bytes) return false;
    use(bytes);
    tarn_vk_memory_unmap(buffer);
    return true;
}
