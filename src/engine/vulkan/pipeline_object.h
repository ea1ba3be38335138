// One compute shader, ready to be dispatched, with the one descriptor set that holds its bindings.
//
// dispatch.h makes these for a net and fills their bindings.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "engine/vulkan/device.h"

struct TarnVkMemory;

// All that is fixed when a pipeline is made.
struct TarnVkPipelinePlan {
    std::string shader;                           // without the suffixes for mode and type
    std::vector<uint32_t> constants;              // specialisation constants from 3 on
    std::vector<TarnVkMemory*> bindings;
    uint32_t push_words = 0;
    TarnVkSize local;                             // constants 0 to 2
    bool operator==(const TarnVkPipelinePlan&) const = default;
};

// What is compiled. Pipelines whose plans differ in their bindings alone share one, which somebody else owns.
struct TarnVkProgram {
    VkDescriptorSetLayout set_layout;
    VkPipelineLayout layout;
    VkPipeline pipeline;
};
// By a shader's full name, and all numbers that are compiled into it.
using TarnVkPrograms = std::map<std::pair<std::string, std::vector<uint32_t>>, TarnVkProgram>;
void tarn_vk_programs_destroy(const TarnVkPrograms& programs, VkDevice device);

struct TarnVkPipeline : TarnVkProgram {
    VkDescriptorSet set;
    VkDescriptorPool pool;
    VkPipelineCache cache;
    TarnVkPipelinePlan plan;
    TarnVkSize global;                            // invocations of the next dispatch
    const char* kernel_name;                      // under which it is timed; null: it isn't
    uint32_t timing_slot;                         // its pair of timestamps
    uint32_t record;                              // of its net
};

constexpr VkDescriptorType vk_no_descriptor = VK_DESCRIPTOR_TYPE_MAX_ENUM;             // the binding is left out

// Compiles the program unless it is there already. Null when a step fails, and for a null module or no descriptors.
TarnVkPipeline* tarn_vk_pipeline_object_create(VkDevice device, VkShaderModule module, const TarnVkPipelinePlan& plan,
                                               std::span<const VkDescriptorType> types, VkPipelineCache cache,
                                               TarnVkProgram* program);
void tarn_vk_pipeline_object_destroy(TarnVkPipeline* pipeline, VkDevice device);
// Two of its steps.
VkResult tarn_vk_pipeline_layout_create(VkDevice device, TarnVkPipeline* pipeline);
VkResult tarn_vk_compute_pipeline_create(VkDevice device, TarnVkPipeline* pipeline, VkShaderModule module);

struct TarnVkDescriptor {
    VkDescriptorSet set;
    uint32_t binding;
    VkDescriptorType type;
};
void tarn_vk_write_image_descriptor(VkDevice device, TarnVkDescriptor to, const VkDescriptorImageInfo& image);
void tarn_vk_write_sampler_descriptor(VkDevice device, TarnVkDescriptor to, VkSampler sampler);
void tarn_vk_write_buffer_descriptor(VkDevice device, TarnVkDescriptor to, const VkDescriptorBufferInfo& buffer);

// As many groups as cover the pipeline's global size.
void tarn_vk_record_dispatch(VkCommandBuffer commands, const TarnVkPipeline* pipeline, std::span<const uint32_t> words);
TarnVkSize tarn_vk_group_count(TarnVkSize global, TarnVkSize local);
// Its steps.
void tarn_vk_cmd_bind_pipeline(VkPipeline pipeline, VkCommandBuffer commands);
void tarn_vk_cmd_bind_descriptor_sets(VkPipelineLayout layout, VkDescriptorSet set, VkCommandBuffer commands,
                                      uint32_t first);
void tarn_vk_cmd_push_constants(VkPipelineLayout layout, VkCommandBuffer commands, std::span<const uint32_t> words);
void tarn_vk_cmd_dispatch(TarnVkSize groups, VkCommandBuffer commands);
