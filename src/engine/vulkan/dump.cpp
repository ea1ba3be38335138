/*
 * Copies a tensor from device memory into a staging buffer and prints it as text, one value a
 * line. Both entry points go through dump, which has read_back fill the staging buffer, then walks
 * the mapped bytes item by item and turns each element into a double with value_at. When the copy
 * fails, no file is opened. The file counters have no lock.
 */
#include "engine/vulkan/dump.h"

#include <cstdio>
#include <cstring>
#include <string>

#include "engine/vulkan/halves.h"
#include "engine/vulkan/repack.h"
#include "engine/vulkan/staging.h"
#include "engine/vulkan/transfer.h"

namespace {
constexpr uint32_t first_record = 1;

OwnedVkMemory read_back(TarnVkMemory* memory, TarnVkSize texels, TarnDataType type) {
    const uint32_t elements = capped_product(texels.x, texels.y, texels.z, vk_lanes);
    OwnedVkMemory staging(tarn_vk_buffer_create(elements, type, TarnVkHostUse::reads));
    if (!staging) return nullptr;
    // An image must have the very format of the type, since the staging buffer is sized by it: 8 ×
    // 8 × 1 texels of f16 take 256 elements, 512 bytes. A packed image, whose format belongs to no
    // type, is turned down.
    const bool holds_it = memory->is_image() ? texels.fits(memory->extent) && memory->format == tarn_vk_format(type)
                                             : staging->size <= memory->size;
    // The shape is tested first, so a misfit leaves the record untouched.
    if (!holds_it || tarn_vk_net_transfer_begin(first_record)) return nullptr;
    if (memory->is_image()) tarn_vk_cmd_copy_image_to_buffer(staging.get(), memory, texels, first_record);
    else tarn_vk_cmd_copy_buffer(staging.get(), memory, staging->size, first_record);
    return tarn_vk_net_transfer_submit_wait(first_record) ? nullptr : std::move(staging);
}

template <class Element> Element element_at(const std::byte* bytes, size_t place) {
    Element element;
    std::memcpy(&element, bytes + place * sizeof element, sizeof element);
    return element;
}

double value_at(const std::byte* bytes, size_t place, TarnDataType type, float scale, int32_t zero_point) {
    switch (type) {
    case TarnDataType::f16: return tarn_vk_f16_to_f32(element_at<uint16_t>(bytes, place));
    case TarnDataType::u8: return (element_at<uint8_t>(bytes, place) - float(zero_point)) * scale;
    // Read unsigned, like the format of its texels. With scale 0.5 and zero point 128, a stored
    // 130 gives 1.
    case TarnDataType::i16: return (element_at<uint16_t>(bytes, place) - float(zero_point)) * scale;
    case TarnDataType::i32: return element_at<int32_t>(bytes, place);
    default: return element_at<float>(bytes, place);
    }
}

void dump(uint32_t& files, TarnVkMemory* memory, TarnVkDumpShape shape, TarnDataType type, float scale,
          int32_t zero_point, const char* name) {
    if (!memory || !tarn_vk_format(type)) return;
    const TarnVkSize texels = {shape.w, shape.h, capped_product(shape.n, vk_blocks(shape.c), shape.d)};
    const OwnedVkMemory staging = read_back(memory, texels, type);
    if (!staging) return;
    const std::string path = "./vulkan_dump/" + std::to_string(files) + "_" + name + ".txt";
    std::FILE* const file = std::fopen(path.c_str(), "wb");
    if (!file) {
        std::puts("open out file error");
        return;
    }
    with_mapped(staging.get(), staging->size, [&](const std::byte* bytes) {
        for (size_t n = 0; n < shape.n; ++n)
            each_blocked_element(size_t{shape.d} * shape.h * shape.w, shape.c, [&](size_t, size_t place) {
                // The slices of one n lie together, so each n has an equal part of the buffer: two
                // items of 8 × 8 × 3 in f16 fill 1024 bytes, and the second starts at 512.
                const std::byte* const item = bytes + n * (staging->size / shape.n);
                std::fprintf(file, "%.6f\n", value_at(item, place, type, scale, zero_point));
            });
    });
    std::fclose(file);
    // Counted last, so a call that gave up earlier uses no number.
    ++files;
}
}

void tarn_vk_dump_memory(TarnVkMemory* memory, TarnVkDumpShape shape, TarnDataType type, const char* name) {
    static uint32_t files;
    dump(files, memory, shape, type, 1, 0, name);
}

void tarn_vk_dump_memory_quant(TarnVkMemory* memory, TarnVkDumpShape shape, TarnDataType type, float scale,
                               int32_t zero_point, const char* name) {
    static uint32_t files;
    dump(files, memory, shape, type, scale, zero_point, name);
}
