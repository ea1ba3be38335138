// How long dispatches take on the device, in microseconds.
//
//     tarn_vk_pipeline_time_as(pipeline, "conv3d");                      // before its dispatch is recorded
//     tarn_vk_kernel_time_report(pipeline, false);                       // after each forward
#pragma once
#include <map>

#include "engine/vulkan/dispatch.h"

// Runs one dispatch by itself. Negative: it couldn't be run or timed.
double tarn_vk_dispatch_timed(const TarnVkPipeline* pipeline, std::span<const uint32_t> words);

// Does nothing once the net's timing slots are all taken. The name must outlive the pipeline.
void tarn_vk_pipeline_time_as(TarnVkPipeline* pipeline, const char* kernel_name);

struct TarnVkKernelTimes {
    std::map<std::string, float> by_name;
    float total = 0;
};
// Adds the latest time of a pipeline that has a name, if one is given. A report starts all sums afresh.
void tarn_vk_kernel_time_report(const TarnVkPipeline* pipeline, bool report);
TarnVkKernelTimes tarn_vk_kernel_times();                 // of all nets
