// The shaders of a table as a device holds them. A module is made when it is first asked for.
#pragma once
#include <vector>

#include "engine/vulkan/functions.h"
#include "engine/vulkan/shader_table.h"

struct TarnVkShaderModules {
    std::span<const TarnVkShader> shaders;
    std::vector<VkShaderModule> modules;      // one for each shader; null: not made yet
};

TarnVkShaderModules tarn_vk_shader_modules_create(const TarnVkShaderTable& table);
// Null: there is no shader of that name, or the device won't take it.
VkShaderModule tarn_vk_shader_module_find(VkDevice device, TarnVkShaderModules& modules, std::string_view name);
void tarn_vk_shader_module_destroy(VkDevice device, TarnVkShaderModules& modules);     // all of them
