/*
 * Builds compute pipelines and records their dispatches. An object has two halves: the program
 * (set layout, pipeline layout and pipeline), which is compiled once and then copied from the
 * caller's TarnVkProgram, and a descriptor set with a pool of its own, made anew for each object.
 * Ownership follows that split: destroying an object frees its set and pool, while shared programs
 * go through tarn_vk_programs_destroy. Descriptors can be written once the object exists; a
 * recording then binds pipeline and set, pushes its words and dispatches.
 */
#include "engine/vulkan/pipeline_object.h"

#include <map>
#include <memory>

namespace {
constexpr uint32_t word = sizeof(uint32_t);

VkResult create_set_layout(VkDevice device, TarnVkPipeline* pipeline, std::span<const VkDescriptorType> types) {
    std::vector<VkDescriptorSetLayoutBinding> bindings;
    // A binding keeps its index in `types` as its number even when an earlier one is left out:
    // with the second of three types missing, the layout has bindings 0 and 2, and the shader's
    // numbers still fit.
    for (uint32_t i = 0; i < types.size(); ++i)
        if (types[i] != vk_no_descriptor) bindings.push_back({i, types[i], 1, VK_SHADER_STAGE_COMPUTE_BIT, nullptr});
    auto info = vk_record<VkDescriptorSetLayoutCreateInfo>(VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO);
    info.bindingCount = uint32_t(bindings.size());
    info.pBindings = bindings.data();
    return vk_create(&pipeline->set_layout, vk.vkCreateDescriptorSetLayout, device, &info, nullptr);
}

// From a pool that holds just this one.
VkResult create_set(VkDevice device, TarnVkPipeline* pipeline, std::span<const VkDescriptorType> types) {
    // Counted by type, so that the pool gets one size per type. Three storage images and a sampler
    // give two entries, with counts 3 and 1. Types that don't occur get no entry, as Vulkan wants
    // counts above 0.
    std::map<VkDescriptorType, uint32_t> counts;
    for (const VkDescriptorType type : types)
        if (type != vk_no_descriptor) ++counts[type];
    std::vector<VkDescriptorPoolSize> sizes;
    for (const auto& [type, count] : counts) sizes.push_back({type, count});
    auto pool = vk_record<VkDescriptorPoolCreateInfo>(VK_STRUCTURE_TYPE_DESCRIPTOR_POOL_CREATE_INFO);
    // Without this flag the set couldn't be freed on its own, as tarn_vk_pipeline_object_destroy
    // does before it destroys the pool.
    pool.flags = VK_DESCRIPTOR_POOL_CREATE_FREE_DESCRIPTOR_SET_BIT;
    pool.maxSets = 1;
    pool.poolSizeCount = uint32_t(sizes.size());
    pool.pPoolSizes = sizes.data();
    if (const VkResult result = vk_create(&pipeline->pool, vk.vkCreateDescriptorPool, device, &pool, nullptr))
        return result;
    auto set = vk_record<VkDescriptorSetAllocateInfo>(VK_STRUCTURE_TYPE_DESCRIPTOR_SET_ALLOCATE_INFO);
    set.descriptorPool = pipeline->pool;
    set.descriptorSetCount = 1;
    set.pSetLayouts = &pipeline->set_layout;
    return vk_create(&pipeline->set, vk.vkAllocateDescriptorSets, device, &set);
}

// Null handles are skipped, so this also clears up a program whose making stopped halfway.
void destroy_program(const TarnVkProgram& program, VkDevice device) {
    if (program.pipeline) vk.vkDestroyPipeline(device, program.pipeline, nullptr);
    if (program.layout) vk.vkDestroyPipelineLayout(device, program.layout, nullptr);
    if (program.set_layout) vk.vkDestroyDescriptorSetLayout(device, program.set_layout, nullptr);
}

void write_descriptor(VkDevice device, TarnVkDescriptor to, const VkDescriptorImageInfo* image,
                      const VkDescriptorBufferInfo* buffer) {
    auto write = vk_record<VkWriteDescriptorSet>(VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET);
    write.dstSet = to.set;
    write.dstBinding = to.binding;
    write.descriptorCount = 1;
    write.descriptorType = to.type;
    write.pImageInfo = image;
    write.pBufferInfo = buffer;
    vk.vkUpdateDescriptorSets(device, 1, &write, 0, nullptr);
}
}

VkResult tarn_vk_pipeline_layout_create(VkDevice device, TarnVkPipeline* pipeline) {
    // Push constants are planned in words, but Vulkan counts bytes: 3 words make a range of 12
    // bytes from offset 0. A range mustn't be empty, so without words none is passed below.
    const VkPushConstantRange range = {VK_SHADER_STAGE_COMPUTE_BIT, 0, word * pipeline->plan.push_words};
    auto info = vk_record<VkPipelineLayoutCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO);
    info.setLayoutCount = pipeline->set_layout ? 1 : 0;
    info.pSetLayouts = &pipeline->set_layout;
    info.pushConstantRangeCount = range.size ? 1 : 0;
    info.pPushConstantRanges = &range;
    return vk_create(&pipeline->layout, vk.vkCreatePipelineLayout, device, &info, nullptr);
}

VkResult tarn_vk_compute_pipeline_create(VkDevice device, TarnVkPipeline* pipeline, VkShaderModule module) {
    const TarnVkPipelinePlan& plan = pipeline->plan;
    // A value's index is its specialisation id. The local size takes ids 0 to 2 and the plan's
    // constants follow, so the first of them has id 3 and lies at byte 12. The shader has to
    // declare its ids in this order.
    std::vector<uint32_t> values = {plan.local.x, plan.local.y, plan.local.z};
    for (const uint32_t constant : plan.constants) values.push_back(constant);
    std::vector<VkSpecializationMapEntry> places;
    for (uint32_t id = 0; id < values.size(); ++id) places.push_back({id, word * id, word});
    // Holds pointers into `places` and `values`, so both vectors must stay unchanged until the
    // pipeline has been created.
    const VkSpecializationInfo constants = {uint32_t(places.size()), places.data(), word * values.size(),
                                            values.data()};

    auto info = vk_record<VkComputePipelineCreateInfo>(VK_STRUCTURE_TYPE_COMPUTE_PIPELINE_CREATE_INFO);
    info.stage.sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO;
    info.stage.stage = VK_SHADER_STAGE_COMPUTE_BIT;
    info.stage.module = module;
    info.stage.pName = "main";
    info.stage.pSpecializationInfo = &constants;
    info.layout = pipeline->layout;
    return vk_create(&pipeline->pipeline, vk.vkCreateComputePipelines, device, pipeline->cache, 1u, &info, nullptr);
}

TarnVkPipeline* tarn_vk_pipeline_object_create(VkDevice device, VkShaderModule module, const TarnVkPipelinePlan& plan,
                                               std::span<const VkDescriptorType> types, VkPipelineCache cache,
                                               TarnVkProgram* program) {
    if (!module || types.empty()) return nullptr;
    const auto destroy = [&](TarnVkPipeline* pipeline) { tarn_vk_pipeline_object_destroy(pipeline, device); };
    // Starts with null handles and gets the full destroy function as its deleter, so each early
    // return below gives back just what has been made by then.
    std::unique_ptr<TarnVkPipeline, decltype(destroy)> made(new TarnVkPipeline{}, destroy);
    made->cache = cache;
    made->plan = plan;
    TarnVkProgram& own = *made;
    // The caller's program serves as the cache: a null pipeline means it hasn't been compiled yet.
    // It is written only after the three steps have worked, so a failure leaves it null and a
    // later call tries again.
    if (!program->pipeline) {
        if (create_set_layout(device, made.get(), types) || tarn_vk_pipeline_layout_create(device, made.get()) ||
            tarn_vk_compute_pipeline_create(device, made.get(), module)) {
            // The deleter of `made` frees only the set and the pool, so the parts of an unfinished
            // program have to go here.
            destroy_program(own, device);
            return nullptr;
        }
        *program = own;
    }
    // Takes the shared handles when the program was there already. This must come before
    // create_set, which allocates with the set layout. If that fails, the program stays with the
    // caller for the next object.
    own = *program;
    return create_set(device, made.get(), types) ? nullptr : made.release();
}

void tarn_vk_programs_destroy(const TarnVkPrograms& programs, VkDevice device) {
    for (const auto& [key, program] : programs) destroy_program(program, device);
}

// The set goes before the pool it came from. The program's handles are left alone, since other
// objects may be using them. `pipeline` mustn't be null.
void tarn_vk_pipeline_object_destroy(TarnVkPipeline* pipeline, VkDevice device) {
    if (pipeline->set) vk.vkFreeDescriptorSets(device, pipeline->pool, 1, &pipeline->set);
    if (pipeline->pool) vk.vkDestroyDescriptorPool(device, pipeline->pool, nullptr);
    delete pipeline;
}

void tarn_vk_write_image_descriptor(VkDevice device, TarnVkDescriptor to, const VkDescriptorImageInfo& image) {
    write_descriptor(device, to, &image, nullptr);
}

// A sampler travels in the image record, whose view and layout don't matter for a descriptor of
// type sampler. `to.type` must say so, as it isn't set here.
void tarn_vk_write_sampler_descriptor(VkDevice device, TarnVkDescriptor to, VkSampler sampler) {
    tarn_vk_write_image_descriptor(device, to, {sampler, VK_NULL_HANDLE, VK_IMAGE_LAYOUT_UNDEFINED});
}

void tarn_vk_write_buffer_descriptor(VkDevice device, TarnVkDescriptor to, const VkDescriptorBufferInfo& buffer) {
    write_descriptor(device, to, nullptr, &buffer);
}

TarnVkSize tarn_vk_group_count(TarnVkSize global, TarnVkSize local) {
    // groups_of takes the local size first, the other way round from this function's own
    // parameters.
    return {groups_of(local.x, global.x), groups_of(local.y, global.y), groups_of(local.z, global.z)};
}

// The global size is read now, at recording: a later change to `pipeline->global` needs a new
// recording. The words must fit into the plan's push_words, which set the range of the layout.
void tarn_vk_record_dispatch(VkCommandBuffer commands, const TarnVkPipeline* pipeline,
                             std::span<const uint32_t> words) {
    tarn_vk_cmd_bind_pipeline(pipeline->pipeline, commands);
    tarn_vk_cmd_bind_descriptor_sets(pipeline->layout, pipeline->set, commands, 0);
    tarn_vk_cmd_push_constants(pipeline->layout, commands, words);
    tarn_vk_cmd_dispatch(tarn_vk_group_count(pipeline->global, pipeline->plan.local), commands);
}

void tarn_vk_cmd_bind_pipeline(VkPipeline pipeline, VkCommandBuffer commands) {
    vk.vkCmdBindPipeline(commands, VK_PIPELINE_BIND_POINT_COMPUTE, pipeline);
}

void tarn_vk_cmd_bind_descriptor_sets(VkPipelineLayout layout, VkDescriptorSet set, VkCommandBuffer commands,
                                      uint32_t first) {
    if (set) vk.vkCmdBindDescriptorSets(commands, VK_PIPELINE_BIND_POINT_COMPUTE, layout, first, 1, &set, 0, nullptr);
}

void tarn_vk_cmd_push_constants(VkPipelineLayout layout, VkCommandBuffer commands, std::span<const uint32_t> words) {
    // Vulkan doesn't allow a push of size 0, and a layout planned without words has no range to
    // push to.
    if (words.empty()) return;
    vk.vkCmdPushConstants(commands, layout, VK_SHADER_STAGE_COMPUTE_BIT, 0, uint32_t(words.size_bytes()), words.data());
}

void tarn_vk_cmd_dispatch(TarnVkSize groups, VkCommandBuffer commands) {
    vk.vkCmdDispatch(commands, groups.x, groups.y, groups.z);
}
