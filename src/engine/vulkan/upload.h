// Takes a model's constants to the device, where shaders read them like tensors.
//
//     tensor.device = tarn_vk_tensor_upload(constant, group, record);
//
// Each upload is complete when it returns. Null: an unknown layout or type, fewer bytes than the shape needs, no
// memory, or a shape beyond the device's limits. Spare lanes that the data doesn't hold are zero.
#pragma once
#include <span>

#include "engine/vulkan/memory.h"

struct TarnVkConstant {
    std::span<const std::byte> data;  // may go on beyond the constant
    uint32_t w = 1, h = 1, d = 1, c = 1, n = 1;
    TarnDataType type = TarnDataType::f32;
    TarnLayout layout = TarnLayout::nchw;
};

// Weights that were packed when the model was built (repack.h): of a window, or of one with a depth.
constexpr TarnLayout vk_tap_major = TarnLayout(1), vk_tap_major_3d = TarnLayout(20);
constexpr bool is_vk_blocked(TarnLayout layout) {
    return layout == vk_tap_major || layout == TarnLayout(3) || layout == TarnLayout(15);
}

// By its layout, with one of the functions below.
TarnVkMemory* tarn_vk_tensor_upload(const TarnVkConstant& constant, int32_t group, uint32_t record);
uint32_t tarn_vk_upload_size(const TarnVkConstant& constant, int32_t group);      // bytes that it reads; 0: no layout

// Dense N, C, D, H, W becomes a tensor.
TarnVkMemory* tarn_vk_upload_tensor(const TarnVkConstant& constant, uint32_t record);
// Layout 0: the same, but where C is 1, N counts the channels.
TarnVkMemory* tarn_vk_upload_channels(const TarnVkConstant& constant, uint32_t record);
// Layout 2: N values become a tensor of one pixel with N channels.
TarnVkMemory* tarn_vk_upload_linear(const TarnVkConstant& constant, uint32_t record);
// 4 C4 × N4 × taps texels; for bytes C4 × N4 × taps texels of 16. Where that is too much for a 3-D image, a 2-D one
// with the taps below one another.
TarnVkMemory* tarn_vk_upload_blocked(const TarnVkConstant& constant, uint32_t record);
TarnVkMemory* tarn_vk_upload_blocked_grouped(const TarnVkConstant& constant, uint32_t record);    // C × N4 × taps
TarnVkMemory* tarn_vk_upload_blocked_3d(const TarnVkConstant& constant, uint32_t record);         // 4 C4 × N4 × taps

// Transformed 3 × 3 weights, as 64 C4 × N4 texels. In buffer mode they stay in memory that the host can map.
TarnVkMemory* tarn_vk_tensor_create_from_host(const TarnVkConstant& constant, uint32_t record);

// One texel of zeros, for an image that a shader declares and doesn't use: drivers crash on an empty one. It belongs to
// the context.
TarnVkMemory* tarn_vk_stand_in(TarnDataType type, uint32_t record);
