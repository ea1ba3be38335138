/*
 * Finds shader modules by name and makes them on first use: the packed SPIR-V is inflated, its
 * unused bindings are renumbered, and the module is kept under those unused bindings for later
 * calls. `modules.modules` runs parallel to the table's shaders, so a shader's index finds its
 * modules.
 */
#include "engine/vulkan/shader_modules.h"

#include <zlib.h>

#include <algorithm>

namespace {
// Each instruction begins with its length in words and its code. This one says which binding a variable shows.
std::vector<uint32_t> code_without(const TarnVkUnused& unused, std::vector<uint32_t> code) {
    constexpr size_t header = 5;
    constexpr uint32_t decorate = 71, binding = 33;
    // A first word of 0x00040047 means 4 words of code 71. Word 2 then names the decoration and
    // word 3 its value, the binding number, which becomes 0 if it is among the unused. Empty code
    // from a failed unpack passes through untouched.
    for (size_t i = header; i < code.size(); i += code[i] >> 16)
        if ((code[i] & 0xffff) == decorate && code[i + 2] == binding && std::ranges::count(unused, code[i + 3]))
            code[i + 3] = 0;
    return code;
}

// Empty: no memory.
std::vector<uint32_t> unpack(const TarnVkShader& shader) {
    constexpr int gzip = 16;                  // added to the size of the window
    // `size` counts unpacked bytes and must be a multiple of four, as the vector holds whole words
    // while zlib is told the bytes.
    std::vector<uint32_t> code(shader.size / sizeof(uint32_t));
    z_stream stream = {};
    stream.next_in = const_cast<Bytef*>(shader.packed.begin()), stream.avail_in = uInt(shader.packed.size());
    stream.next_out = reinterpret_cast<Bytef*>(code.data()), stream.avail_out = shader.size;
    if (inflateInit2(&stream, gzip + MAX_WBITS) != Z_OK) return {};
    // One call has to do it all: anything but the end of the stream, such as damaged data or too
    // small a size, gives an empty result.
    const bool whole = inflate(&stream, Z_FINISH) == Z_STREAM_END;
    inflateEnd(&stream);
    return whole ? code : std::vector<uint32_t>();
}
}

TarnVkShaderModules tarn_vk_shader_modules_create(const TarnVkShaderTable& table) {
    TarnVkShaderModules made = {table.shaders, {}};
    made.modules.resize(table.shaders.size());
    return made;
}

VkShaderModule tarn_vk_shader_module_find(VkDevice device, TarnVkShaderModules& modules, std::string_view name,
                                          const TarnVkUnused& unused) {
    const auto shader = std::ranges::find(modules.shaders, name, &TarnVkShader::name);
    if (shader == modules.shaders.end()) return VK_NULL_HANDLE;
    // The lookup adds a null entry if there is none. It stays null when unpacking fails, so the
    // next call tries again.
    VkShaderModule& module = modules.modules[size_t(shader - modules.shaders.begin())][unused];
    if (!module) {
        const std::vector<uint32_t> code = code_without(unused, unpack(*shader));
        if (code.empty()) return VK_NULL_HANDLE;
        auto info = vk_record<VkShaderModuleCreateInfo>(VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO);
        info.codeSize = shader->size;
        info.pCode = code.data();
        vk_create(&module, vk.vkCreateShaderModule, device, &info, nullptr);
    }
    return module;
}

void tarn_vk_shader_module_destroy(VkDevice device, TarnVkShaderModules& modules) {
    for (const auto& of_shader : modules.modules)
        for (const auto& [unused, module] : of_shader)
            if (module) vk.vkDestroyShaderModule(device, module, nullptr);
    // Drops the handles just destroyed along with the list of shaders, so later finds return null
    // until the modules are created anew.
    modules = {};
}
