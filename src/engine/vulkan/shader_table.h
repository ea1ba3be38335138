// The compute shaders that the library carries, by name. The engine only declares the table; the operators fill it.
//
// Each has the entry point "main". Its specialisation constants 0 to 2 are the size of its work group.
#pragma once
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>

struct TarnVkShader {
    std::string_view name;                    // with the suffixes for mode and type: "scale_image_half_sa"
    uint32_t size;                            // of its SPIR-V, bytes
    std::initializer_list<uint8_t> packed;    // which is kept as gzip packs it: a third of that
};
struct TarnVkShaderTable {
    std::span<const TarnVkShader> shaders;
};

extern "C" const TarnVkShaderTable* tarn_vk_shader_table();
