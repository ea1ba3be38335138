#include "engine/vulkan/shader_modules.h"

#include <algorithm>

TarnVkShaderModules tarn_vk_shader_modules_create(const TarnVkShaderTable& table) {
    return {table.shaders, std::vector<VkShaderModule>(table.shaders.size())};
}

VkShaderModule tarn_vk_shader_module_find(VkDevice device, TarnVkShaderModules& modules, std::string_view name) {
    const auto shader = std::ranges::find(modules.shaders, name, &TarnVkShader::name);
    if (shader == modules.shaders.end()) return VK_NULL_HANDLE;
    VkShaderModule& module = modules.modules[size_t(shader - modules.shaders.begin())];
    if (!module) {
        auto info = vk_record<VkShaderModuleCreateInfo>(VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO);
        info.codeSize = shader->code.size() * sizeof(uint32_t);
        info.pCode = shader->code.begin();
        vk_create(&module, vk.vkCreateShaderModule, device, &info, nullptr);
    }
    return module;
}

void tarn_vk_shader_module_destroy(VkDevice device, TarnVkShaderModules& modules) {
    for (const VkShaderModule module : modules.modules)
        if (module) vk.vkDestroyShaderModule(device, module, nullptr);
    modules = {};
}
