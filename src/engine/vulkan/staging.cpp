#include "engine/vulkan/staging.h"

#include <cstring>

#include "engine/vulkan/repack.h"

bool tarn_vk_memory_write(TarnVkMemory* staging, const void* from, TarnVkHostShape shape, TarnDataType type) {
    const size_t element = element_size(type), item = element * shape.w * shape.h * shape.c;
    return with_mapped(staging, capped_product(shape.n, shape.written_item(), element), [&](std::byte* to) {
        for (size_t n = 0; n < shape.n; ++n)
            std::memcpy(to + n * shape.written_item() * element, static_cast<const std::byte*>(from) + n * item, item);
    });
}

bool tarn_vk_memory_read(TarnVkMemory* staging, void* to, TarnVkHostShape shape, TarnDataType type) {
    const size_t element = element_size(type), rows = size_t{shape.h} * shape.c, row = element * shape.w;
    return with_mapped(staging, capped_product(shape.n, shape.read_item(), element), [&](const std::byte* start) {
        for (size_t n = 0; n < shape.n; ++n) {
            const std::byte* const from = start + n * shape.read_item() * element;
            std::byte* const item = static_cast<std::byte*>(to) + n * rows * row;
            if (shape.read_row() == shape.w) std::memcpy(item, from, rows * row);
            else
                for (size_t y = 0; y < rows; ++y)
                    std::memcpy(item + y * row, from + y * shape.read_row() * element, row);
        }
    });
}

namespace {
constexpr size_t word = sizeof(uint32_t);

template <class Move> bool move_words(TarnVkMemory* buffer, TarnVkSize extent, Move move) {
    const uint32_t size = capped_product(extent.x, extent.y, vk_lanes, vk_blocks(extent.z), word);
    return with_mapped(buffer, size, [&](std::byte* bytes) {
        each_blocked_element(size_t{extent.x} * extent.y, extent.z,
                             [&](size_t planar, size_t blocked) { move(planar * word, bytes + blocked * word); });
    });
}
}

bool tarn_vk_memory_pack_c4(TarnVkMemory* buffer, const void* from, TarnVkSize extent) {
    return move_words(buffer, extent, [&](size_t place, std::byte* lane) {
        std::memcpy(lane, static_cast<const std::byte*>(from) + place, word);
    });
}

bool tarn_vk_memory_unpack_c4(void* to, TarnVkMemory* buffer, TarnVkSize extent) {
    return move_words(buffer, extent, [&](size_t place, const std::byte* lane) {
        std::memcpy(static_cast<std::byte*>(to) + place, lane, word);
    });
}
