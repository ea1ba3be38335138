# embed_shaders(ops ${CMAKE_CURRENT_SOURCE_DIR} tarn_vk_shader_table): compiles each *.comp below the folder, and gives
# the target a function of that name that returns their table.
find_program(GLSLANG glslangValidator REQUIRED)

function(embed_shaders target folder function)
    file(GLOB_RECURSE shaders RELATIVE ${folder} CONFIGURE_DEPENDS ${folder}/*.comp)
    file(GLOB_RECURSE includes CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/src/*.glsl)
    set(made ${CMAKE_CURRENT_BINARY_DIR}/${target}_shaders)
    set(compile ${PROJECT_SOURCE_DIR}/scripts/compile_shaders.sh)
    foreach(shader ${shaders})
        string(MAKE_C_IDENTIFIER ${shader} name)
        add_custom_command(OUTPUT ${made}/${name}.inc COMMENT "Compiling the shaders of ${shader}"
            COMMAND ${compile} ${folder}/${shader} ${made}/${name}.inc ${PROJECT_SOURCE_DIR}/src
            DEPENDS ${folder}/${shader} ${includes} ${compile})
        list(APPEND rows ${made}/${name}.inc)
        string(APPEND lines "#include \"${name}.inc\"\n")
    endforeach()
    file(CONFIGURE OUTPUT ${made}/table.cpp CONTENT [[
#include "engine/vulkan/shader_table.h"
static constexpr TarnVkShader shaders[] = {
${lines}};
extern "C" const TarnVkShaderTable* ${function}() {
    static constexpr TarnVkShaderTable table = {shaders};
    return &table;
}
]])
    # A library of its own: else nothing of the target would be compiled before all shaders are.
    add_library(${target}_shaders OBJECT ${made}/table.cpp ${rows})
    target_include_directories(${target}_shaders PRIVATE ${PROJECT_SOURCE_DIR}/src)
    target_sources(${target} PRIVATE $<TARGET_OBJECTS:${target}_shaders>)
endfunction()
