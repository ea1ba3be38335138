// Writes a tensor from the device into ./vulkan_dump/, if that folder exists: a value a line, in the order N, C, D, H,
// W. For whoever looks for a fault, on one thread, between two runs. The commands are those of the first net's record.
//
//     tarn_vk_dump_memory(memory, {.w = 8, .h = 8, .c = 3}, TarnDataType::f16, "conv1");    // 0_conv1.txt
#pragma once
#include "engine/vulkan/memory.h"

struct TarnVkDumpShape {
    uint32_t w, h, d = 1, c, n = 1;
};

// Nothing for null, or a shape that the memory doesn't hold. Each of the two numbers its own files.
void tarn_vk_dump_memory(TarnVkMemory* memory, TarnVkDumpShape shape, TarnDataType type, const char* name);
// 8 and 16 bits as (stored − zero_point) × scale.
void tarn_vk_dump_memory_quant(TarnVkMemory* memory, TarnVkDumpShape shape, TarnDataType type, float scale,
                               int32_t zero_point, const char* name);
