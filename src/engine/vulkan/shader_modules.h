// The shaders of a table as a device holds them. A module is made when it is first asked for.
#pragma once
#include <map>
#include <vector>

#include "engine/vulkan/functions.h"
#include "engine/vulkan/shader_table.h"

// Whatever a shader declares counts against the device's limits, used or not. So a pipeline names the bindings that it
// has no use for, and the module has their variables look at binding 0 instead.
using TarnVkUnused = std::vector<uint32_t>;

struct TarnVkShaderModules {
    std::span<const TarnVkShader> shaders;
    std::vector<std::map<TarnVkUnused, VkShaderModule>> modules;      // for each shader
};

TarnVkShaderModules tarn_vk_shader_modules_create(const TarnVkShaderTable& table);
// Null: there is no shader of that name, or the device won't take it.
VkShaderModule tarn_vk_shader_module_find(VkDevice device, TarnVkShaderModules& modules, std::string_view name,
                                          const TarnVkUnused& unused);
void tarn_vk_shader_module_destroy(VkDevice device, TarnVkShaderModules& modules);     // all of them
