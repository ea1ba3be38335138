/*
 * Brings a model's constants into device memory. A Target describes the texels, a staging buffer
 * of the same size is filled on the host, and the upload creates the memory, records the copy and
 * waits. Dense tensors are rearranged into blocks of four channels on the way, while weights that
 * are already packed are copied unchanged. The choice by layout is made twice, for the upload and
 * for the count of bytes it reads, so a new layout needs a branch in both.
 */
#include "engine/vulkan/upload.h"

#include <algorithm>
#include <cstring>

#include "engine/vulkan/context.h"
#include "engine/vulkan/repack.h"
#include "engine/vulkan/staging.h"
#include "engine/vulkan/transfer.h"

namespace {
// What a constant becomes on the device.
struct Target {
    TarnVkSize texels;
    TarnDataType type;                // of a lane
    uint32_t dimensionality = 3;
    bool in_cells = false;            // a texel is 4 × 4 bytes

    // In cells, a lane is itself four bytes, which makes 16 for a texel; plain bytes make 4.
    uint32_t lane_size() const { return in_cells ? vk_lanes : element_size(type); }
    uint32_t size() const { return capped_product(texels.x, texels.y, texels.z, vk_lanes, lane_size()); }
    TarnVkMemory* create() const {
        // Memory is asked for in channels, not slices: 3 slices become 12 channels.
        const TarnVkSize extent = {texels.x, texels.y, capped_product(texels.z, vk_lanes)};
        if (!in_cells) return tarn_vk_tensor_memory_create(dimensionality, extent, type);
        // In buffer mode a 32-bit integer stands for the four bytes of a lane, so the size stays
        // 16 bytes a texel.
        return tarn_vk_uses_images() ? tarn_vk_packed_image_create(dimensionality, extent, type)
                                     : tarn_vk_tensor_memory_create(dimensionality, extent, TarnDataType::i32);
    }
};

template <class Fill> OwnedVkMemory staged(const Target& target, Fill fill) {
    OwnedVkMemory staging(tarn_vk_buffer_create(target.size(), TarnDataType::u8));
    const bool filled = staging && with_mapped(staging.get(), target.size(), [&](std::byte* bytes) {
        // Cleared first, since a fill may skip spare lanes, and they must read as zero.
        std::memset(bytes, 0, target.size());
        fill(bytes);
    });
    return filled ? std::move(staging) : nullptr;
}

TarnVkMemory* upload(const Target& target, const OwnedVkMemory& staging, uint32_t record) {
    // Without staging data or a format for the type, no memory is created. Until the wait has
    // succeeded the owner holds it, so an early return frees it.
    OwnedVkMemory memory(staging && tarn_vk_format(target.type) ? target.create() : nullptr);
    // The record's transfer commands are begun here, so a caller mustn't be in the middle of
    // recording them.
    if (!memory || tarn_vk_net_transfer_begin(record)) return nullptr;
    if (memory->is_image()) tarn_vk_cmd_copy_buffer_to_image(staging.get(), memory.get(), target.texels, record);
    else tarn_vk_cmd_copy_buffer(memory.get(), staging.get(), target.size(), record);
    return tarn_vk_net_transfer_submit_wait(record) ? nullptr : memory.release();
}

OwnedVkMemory staged_as_it_is(const TarnVkConstant& constant, const Target& target) {
    // The packed size counts, padding included, so data that holds just the unpadded weights is
    // refused.
    if (constant.data.size() < target.size()) return nullptr;
    return staged(target, [&](std::byte* bytes) { std::memcpy(bytes, constant.data.data(), target.size()); });
}

TarnVkMemory* upload_as_it_is(const TarnVkConstant& constant, const Target& target, uint32_t record) {
    return upload(target, staged_as_it_is(constant, target), record);
}

uint32_t dense_size(const TarnVkConstant& constant) {
    // A shape that overflows gives the largest number, which then fails the comparison with the
    // data's size instead of passing as a small one.
    return capped_product(constant.n, constant.c, constant.d, constant.h, constant.w, element_size(constant.type));
}

TarnVkConstant as_vector(const TarnVkConstant& constant) {
    return {.data = constant.data, .c = constant.n, .type = constant.type};
}

// Inputs run along x, blocks of four outputs along y and taps along z. Dense 3 × 3 weights from 3
// inputs to 16 outputs have a row of 4, so they take 4 × 4 × 9 texels, or 576 lanes.
Target weights(const TarnVkConstant& constant, uint32_t row, uint32_t depth) {
    return {{row, vk_blocks(constant.n), capped_product(constant.w, constant.h, depth)}, constant.type};
}
Target dense_weights(const TarnVkConstant& constant, uint32_t depth) {
    return weights(constant, capped_product(vk_lanes, vk_blocks(constant.c)), depth);
}
}

TarnVkMemory* tarn_vk_upload_tensor(const TarnVkConstant& constant, uint32_t record) {
    if (constant.data.size() < dense_size(constant)) return nullptr;
    // Items are stacked along z: two of five channels and depth 1 take 2 × 2 × 1 = 4 slices.
    const uint32_t slices = capped_product(constant.n, vk_blocks(constant.c), constant.d);
    const Target target = {{constant.w, constant.h, slices}, constant.type};
    // Depth counts as part of the plane, so all depths of one block of channels lie together
    // before the next block.
    const size_t element = element_size(constant.type), plane = size_t{constant.d} * constant.h * constant.w;
    const auto fill = [&](std::byte* bytes) {
        for (size_t n = 0; n < constant.n; ++n) {
            const std::byte* const from = constant.data.data() + n * constant.c * plane * element;
            // The division is exact, as the number of items is a factor of the slices. With no
            // items the loop doesn't run, so it never divides by zero.
            std::byte* const to = bytes + n * (target.size() / constant.n);
            each_blocked_element(plane, constant.c, [&](size_t planar, size_t blocked) {
                std::memcpy(to + blocked * element, from + planar * element, element);
            });
        }
    };
    return upload(target, staged(target, fill), record);
}

TarnVkMemory* tarn_vk_upload_channels(const TarnVkConstant& constant, uint32_t record) {
    TarnVkConstant tensor = constant;
    // Sixteen values with C = 1 would otherwise be 16 items in 16 slices; swapped, they are one
    // item of 16 channels in 4.
    if (tensor.c == 1) std::swap(tensor.c, tensor.n);
    return tarn_vk_upload_tensor(tensor, record);
}

TarnVkMemory* tarn_vk_upload_linear(const TarnVkConstant& constant, uint32_t record) {
    return tarn_vk_upload_tensor(as_vector(constant), record);
}

TarnVkMemory* tarn_vk_upload_blocked(const TarnVkConstant& constant, uint32_t record) {
    Target target = dense_weights(constant, 1);
    const uint32_t edge = tarn_vk_max_image_dim3d();
    if (constant.type == TarnDataType::u8) {
        // A texel holds four inputs by four outputs here, so a row has one for each block of
        // inputs. With 8 inputs and 16 outputs, 2 × 4 texels of 16 bytes hold the 128 weights of a
        // tap.
        target.texels.x = vk_blocks(constant.c);
        target.in_cells = true;
    } else if (constant.c > edge || (target.texels.z == 1 && constant.n > edge)) {
        // Puts the taps below one another: 4 × 4 × 9 becomes 4 × 36 × 1. The order of the bytes
        // doesn't change, so the same packed data serves both shapes.
        target.texels = {target.texels.x, capped_product(target.texels.y, target.texels.z), 1};
        target.dimensionality = 2;
    }
    return upload_as_it_is(constant, target, record);
}

TarnVkMemory* tarn_vk_upload_blocked_grouped(const TarnVkConstant& constant, uint32_t record) {
    // The row is C itself, not rounded up to whole blocks as in dense weights.
    return upload_as_it_is(constant, weights(constant, constant.c, 1), record);
}

TarnVkMemory* tarn_vk_upload_blocked_3d(const TarnVkConstant& constant, uint32_t record) {
    return upload_as_it_is(constant, dense_weights(constant, constant.d), record);
}

TarnVkMemory* tarn_vk_tensor_upload(const TarnVkConstant& constant, int32_t group, uint32_t record) {
    if (constant.layout == TarnLayout::nchw) return tarn_vk_upload_channels(constant, record);
    if (constant.layout == TarnLayout::plain) return tarn_vk_upload_linear(constant, record);
    if (constant.layout == vk_tap_major_3d) return tarn_vk_upload_blocked_3d(constant, record);
    if (!is_vk_blocked(constant.layout)) return nullptr;
    return group < 2 ? tarn_vk_upload_blocked(constant, record) : tarn_vk_upload_blocked_grouped(constant, record);
}

uint32_t tarn_vk_upload_size(const TarnVkConstant& constant, int32_t group) {
    if (constant.layout == TarnLayout::nchw) return dense_size(constant);
    if (constant.layout == TarnLayout::plain) return dense_size(as_vector(constant));
    if (constant.layout == vk_tap_major_3d) return dense_weights(constant, constant.d).size();
    if (!is_vk_blocked(constant.layout)) return 0;
    // Cells and the 2-D shape need no case of their own, since they hold the same bytes: for 8
    // inputs, a row is 8 texels of 4 bytes or 2 of 16, and 32 bytes either way.
    return (group < 2 ? dense_weights(constant, 1) : weights(constant, constant.c, 1)).size();
}

TarnVkMemory* tarn_vk_tensor_create_from_host(const TarnVkConstant& constant, uint32_t record) {
    constexpr uint32_t texels_of_a_block = 64;            // 16 transformed taps of four inputs
    // With 8 inputs and 16 outputs this is 128 × 4 texels, whose 2048 lanes are 16 taps × 8 × 16.
    const Target target = {{capped_product(texels_of_a_block, vk_blocks(constant.c)), vk_blocks(constant.n), 1},
                           constant.type};
    OwnedVkMemory staging = staged_as_it_is(constant, target);
    // In buffer mode the staging buffer is itself the result: nothing is recorded, and the caller
    // takes it over.
    return tarn_vk_uses_images() ? upload(target, staging, record) : staging.release();
}

TarnVkMemory* tarn_vk_stand_in(TarnDataType type, uint32_t record) {
    constexpr std::byte zero[sizeof(float)] = {};
    TarnVkMemory*& stand_in = tarn_vk_net_record(record).stand_ins[type];
    // Made once for a type in each record. If that fails, null stays in the place and the next
    // call tries again.
    if (!stand_in) stand_in = tarn_vk_upload_tensor({.data = zero, .type = type}, record);
    return stand_in;
}
