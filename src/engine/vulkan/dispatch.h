// A net's run on the device: pipelines are made once, their dispatches recorded for each shape, and the recording is
// submitted by every forward.
//
//     tarn_vk_memory_set_usage(in, TarnVkUsage::read);                   // before the creation, and each dispatch
//     tarn_vk_memory_set_usage(out, TarnVkUsage::written);
//     TarnVkPipeline* pipeline = tarn_vk_pipeline_create({"relu6", {}, {in, out}, 3, local}, global, type, record);
//     tarn_vk_net_cmd_begin(record);
//     tarn_vk_dispatch(pipeline, words);
//     tarn_vk_net_cmd_end(record);
//     tarn_vk_net_submit_wait(record);
#pragma once
#include "engine/vulkan/memory.h"
#include "engine/vulkan/pipeline_object.h"

// With the suffixes for the context's mode, and for the type.
std::string tarn_vk_shader_name(std::string_view kernel, TarnDataType type);

// A null binding, which can't be the first, isn't used: it gets no buffer, or an empty image. Null: no such shader,
// more buffers or a larger local size than the device allows, or it failed. What is compiled stays in the context, or
// in `programs`.
TarnVkPipeline* tarn_vk_pipeline_create(const TarnVkPipelinePlan& plan, TarnVkSize global, TarnDataType type,
                                        uint32_t record, TarnVkPrograms* programs = nullptr);
void tarn_vk_pipeline_destroy(TarnVkPipeline* pipeline);                          // nothing for null

// With what its bindings need before: barriers, and changes of layout. Nothing for a null pipeline.
void tarn_vk_dispatch(const TarnVkPipeline* pipeline, std::span<const uint32_t> words);
void tarn_vk_cmd_prepare_bindings(VkCommandBuffer commands, const TarnVkPipeline* pipeline);
// Between two timestamps, which go to the pair of that slot.
void tarn_vk_cmd_timed_dispatch(VkCommandBuffer commands, const TarnVkPipeline* pipeline,
                                std::span<const uint32_t> words, uint32_t timing_slot);

VkResult tarn_vk_net_cmd_begin(uint32_t record);
VkResult tarn_vk_net_cmd_end(uint32_t record);
VkResult tarn_vk_net_submit_wait(uint32_t record);
