/*
 * Moves dense host arrays into and out of mapped buffers, and turns planes of words into blocks of
 * four lanes and back. Both pairs of functions reach the bytes through with_mapped, which checks
 * the size and unmaps afterwards. For an image, packing and unpacking go through a temporary
 * buffer, in opposite orders: packing fills it before the device copies, while unpacking waits for
 * the device's copy before the host looks.
 */
#include "engine/vulkan/staging.h"

#include <cstring>

#include "engine/vulkan/repack.h"
#include "engine/vulkan/transfer.h"

bool tarn_vk_memory_write(TarnVkMemory* staging, const void* from, TarnVkHostShape shape, TarnDataType type) {
    const size_t element = element_size(type), item = element * shape.w * shape.h * shape.c;
    // Items are dense at the host but padded here: with w = 6, h = 4, c = 3 and bytes, 72 are
    // copied for each and the next begins at 96. The padding isn't written. A product that
    // overflows is capped, so it can't wrap to a small size that would pass the check.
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
            // Rows of a width that is a multiple of four have no padding, so one copy takes the
            // whole item. A width of 6 has rows of 8, of which the last 2 are left out.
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
    // Five channels need two blocks, thus eight lanes for a pixel, though just five are moved.
    const uint32_t size = capped_product(extent.x, extent.y, vk_lanes, vk_blocks(extent.z), word);
    return with_mapped(buffer, size, [&](std::byte* bytes) {
        each_blocked_element(size_t{extent.x} * extent.y, extent.z,
                             [&](size_t planar, size_t blocked) { move(planar * word, bytes + blocked * word); });
    });
}

TarnVkSize texels_of(TarnVkSize extent) { return {extent.x, extent.y, vk_blocks(extent.z)}; }

// Null also for an image that is smaller, or whose lanes aren't words.
OwnedVkMemory buffer_beside(const TarnVkMemory& image, TarnVkSize texels, TarnVkHostUse use) {
    const bool words =
        image.format == tarn_vk_format(TarnDataType::f32) || image.format == tarn_vk_format(TarnDataType::i32);
    if (!words || !texels.fits(image.extent)) return nullptr;
    // The count is in elements, four for a texel. Integers use f32 as well, since they are copied
    // as words and never converted.
    return OwnedVkMemory(tarn_vk_buffer_create(uint32_t(texels.volume()) * vk_lanes, TarnDataType::f32, use));
}
}

bool tarn_vk_memory_pack_c4(TarnVkMemory* memory, const void* from, TarnVkSize extent, uint32_t record) {
    const auto pack = [&](size_t place, std::byte* lane) {
        std::memcpy(lane, static_cast<const std::byte*>(from) + place, word);
    };
    if (!memory->is_image()) return move_words(memory, extent, pack);
    const OwnedVkMemory buffer = buffer_beside(*memory, texels_of(extent), TarnVkHostUse::writes);
    if (!buffer || !move_words(buffer.get(), extent, pack) || tarn_vk_net_transfer_begin(record)) return false;
    tarn_vk_cmd_copy_buffer_to_image(buffer.get(), memory, texels_of(extent), record);
    return !tarn_vk_net_transfer_submit_wait(record);
}

bool tarn_vk_memory_unpack_c4(void* to, TarnVkMemory* memory, TarnVkSize extent, uint32_t record) {
    const auto unpack = [&](size_t place, const std::byte* lane) {
        std::memcpy(static_cast<std::byte*>(to) + place, lane, word);
    };
    if (!memory->is_image()) return move_words(memory, extent, unpack);
    const OwnedVkMemory buffer = buffer_beside(*memory, texels_of(extent), TarnVkHostUse::reads);
    if (!buffer || tarn_vk_net_transfer_begin(record)) return false;
    tarn_vk_cmd_copy_image_to_buffer(buffer.get(), memory, texels_of(extent), record);
    // The host may map the buffer only once the wait has succeeded, or it would read what the
    // device hasn't written yet.
    return !tarn_vk_net_transfer_submit_wait(record) && move_words(buffer.get(), extent, unpack);
}
