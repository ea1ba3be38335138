// Finds the fastest of some shaders, and its best work group, by trying them all. A tool for whoever writes a kernel:
// it prints what it finds, and one thread at a time may use it.
//
//     const char* shaders[] = {"convolution_w4h1_push", "convolution_w8h1_push"};
//     TarnVkTuning best = tarn_vk_tune_local_size(shaders, plan, words, {width, height, slices}, type);
//
// A name tells how many outputs an invocation computes: "w2", "w4", "w8", "h2", "h4", "c2", "c4". Results are kept for
// the life of the process, by name, constants and size. The commands are those of the first net's record.
#pragma once
#include "engine/vulkan/dispatch.h"

struct TarnVkTuning {
    int32_t chosen = -1;              // among the candidates; −1: none could be timed
    TarnVkSize local, global;
    double time_us = 1e8;
};

// Of the plan, the constants and the bindings count. `outputs` is the global size of one output for each invocation.
TarnVkTuning tarn_vk_tune_local_size(std::span<const char* const> candidates, TarnVkPipelinePlan plan,
                                     std::span<const uint32_t> words, TarnVkSize outputs, TarnDataType type);
