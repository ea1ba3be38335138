// One dispatch of a shader, as a Vulkan record lists it.
//
//     {.shader = "relu6", .bindings = {in.read(), out.written()}, .words = {out.w, out.h, out.slices()},
//      .global = out.texels()}
#pragma once
#include <bit>
#include <optional>
#include <string>
#include <vector>

#include "engine/vulkan/size.h"
#include "ops/frame/shape.h"

struct TarnVkMemory;

namespace ops {
// Specialisation constants or push words, 32 bits each: whole numbers, the bits of floats, and lists of those.
struct VulkanWords {
    VulkanWords() = default;
    template <class Number> requires std::is_integral_v<Number> || std::is_enum_v<Number>
    VulkanWords(Number number) : all(1, uint32_t(number)) {}
    VulkanWords(float number) : all(1, std::bit_cast<uint32_t>(number)) {}
    VulkanWords(std::initializer_list<VulkanWords> parts);

    std::vector<uint32_t> all;
};

// A shader may see one memory under several bindings, but only if it writes under all of them, or under none.
struct VulkanBinding {
    enum Usage { constant, read, written };
    TarnVkMemory* memory;
    Usage usage;
};

// A tensor, or a constant, that lies wholly inside its memory on the device (engine/vulkan/memory.h).
struct VulkanTensor {
    TarnVkMemory* memory = nullptr;
    DataType type = DataType::none;
    uint32_t n = 1, c = 1, h = 1, w = 1, d = 1;
    int32_t zero_point = 0;
    float scale = 1;

    uint32_t blocks() const { return vk_blocks(c); }
    uint32_t slices() const { return capped_product(n, blocks(), d); }
    uint32_t plane() const { return w * h; }
    TarnVkSize texels() const { return {w, h, slices()}; }
    Shape shape() const { return {int32_t(n), int32_t(c), int32_t(h), int32_t(w), int32_t(d)}; }
    // The five words by which most shaders know it. They differ in what they count in the fourth.
    VulkanWords shape_block(uint32_t deep) const { return {3, planes(deep)}; }
    VulkanWords planes(uint32_t deep) const { return {w, h, deep, plane()}; }         // the last four alone

    VulkanBinding read() const { return {memory, VulkanBinding::read}; }
    VulkanBinding written() const { return {memory, VulkanBinding::written}; }
    VulkanBinding constant() const { return {memory, VulkanBinding::constant}; }
};

// Local sizes to wish for.
constexpr std::optional<TarnVkSize> fitted_to_the_shape = std::nullopt;
inline TarnVkSize by_eight_channels(const VulkanTensor& t) { return {32, 32, groups_of(8, t.c)}; }

struct VulkanPass {
    std::string shader;                           // without the suffixes for mode and type
    VulkanWords constants = {};                   // from 3 on; when they change, the pipeline is compiled again
    std::vector<VulkanBinding> bindings;          // more than 4 buffers: not every Arm GPU runs it
    VulkanWords words = {};                       // 32 at most: a device needn't take more
    TarnVkSize global;                            // invocations
    std::optional<TarnVkSize> local = TarnVkSize{32, 32, 32};     // a wish, which the device's limits cut down
    bool runs = true;                             // false: not with the shapes and settings of the moment
    DataType type = DataType::none;               // of the shader's variant; none: the layer's
};
}
