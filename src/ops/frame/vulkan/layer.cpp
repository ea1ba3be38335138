/*
 * Turns what a record's list of passes asks for into checked descriptions of device memory, and
 * each pass into a pipeline and a recorded dispatch. Inputs, outputs and scratch take their memory
 * from the pool's record of their index. Constants are uploaded on first use and remembered in
 * their own device field, so that the run that records finds what the run that prepares has
 * uploaded. A pass remakes its pipeline only when the plan has changed.
 */
#include "ops/frame/vulkan/layer.h"

#include <algorithm>

#include "engine/vulkan/context.h"
#include "engine/vulkan/dispatch.h"
#include "engine/vulkan/pool.h"
#include "engine/vulkan/upload.h"

namespace ops {
namespace {
constexpr size_t most_words = 32;

DataType layer_type(TarnNet* net, uint32_t layer) {
    require(output_count(net, layer) || input_count(net, layer), tarn_bad_argument);
    return output_count(net, layer) ? output(net, layer).type : input(net, layer).type;
}

// The extents are checked while they are still signed, since a negative one would turn into a huge
// count.
VulkanTensor described(const TarnTensor& tensor, const Shape& shape) {
    require(std::min({shape.n, shape.c, shape.h, shape.w, shape.d}) > 0, tarn_bad_argument);
    return {static_cast<TarnVkMemory*>(tensor.device), tensor.type, uint32_t(shape.n), uint32_t(shape.c),
            uint32_t(shape.h), uint32_t(shape.w), uint32_t(shape.d), tensor.zero_point, tensor.scale};
}

// The type must match exactly but the size need only fit, so a tensor that has shrunk keeps using
// its record, and one that has grown too large is refused.
VulkanTensor in_pool(TarnNet* net, uint32_t index, VulkanTensor tensor) {
    const TarnVkPooled* const pooled = vk_pooled(net, index);
    require(pooled && pooled->type == tensor.type, tarn_mismatch);
    if (!tensor.texels().fits(pooled->texels())) throw Outgrown();
    tensor.memory = pooled->memory;
    return tensor;
}

// With all the weights from its place on.
TarnVkConstant stored(const TarnNet* net, const TarnTensor& constant, const Shape& shape, TarnLayout layout) {
    const VulkanTensor t = described(constant, shape);
    const std::byte* const start = static_cast<const std::byte*>(stored_data(net, constant, constant.type, 1));
    require(start, tarn_bad_argument);
    const std::byte* const end = reinterpret_cast<const std::byte*>(net->weights + 8 + net->weights_size);
    return {{start, end}, t.w, t.h, t.d, t.c, t.n, t.type, layout};
}

// A constant stays on the device until the net is released.
template <class Upload>
TarnVkMemory* once(TarnTensor& constant, const TarnVkConstant& data, int groups, Upload upload) {
    // The span from stored() ends where all the weights end, so the bound is that of the whole
    // block, not of this one constant.
    require(tarn_vk_upload_size(data, groups) <= data.data.size(), tarn_bad_argument);
    if (!constant.device) constant.device = upload();
    require(constant.device != nullptr, tarn_no_room);
    return static_cast<TarnVkMemory*>(constant.device);
}

// It may have been uploaded for another shape.
VulkanTensor within_its_memory(const VulkanTensor& t) {
    // Images are measured in texels, buffers in bytes with whole blocks: 10 channels of 32-bit
    // floats in a vector take 3 blocks of 4 lanes, so 48 bytes, not 40.
    const uint32_t bytes = capped_product(t.w, t.h, t.slices(), vk_lanes, element_size(t.type));
    require(t.memory->is_image() ? t.texels().fits(t.memory->extent) : bytes <= t.memory->size, tarn_bad_argument);
    return t;
}

// Bindings without memory count as sharing it, so those in one pass must agree in their usage too.
// They keep their place in the result, so the ones after them don't move up.
std::vector<TarnVkMemory*> marked(const std::vector<VulkanBinding>& bindings) {
    std::vector<TarnVkMemory*> memories;
    for (const VulkanBinding& binding : bindings) {
        for (const VulkanBinding& other : bindings)       // only a damaged plan gives an input its output's memory
            require(other.memory != binding.memory || other.usage == binding.usage, tarn_mismatch);
        if (binding.memory) tarn_vk_memory_set_usage(binding.memory, TarnVkUsage(binding.usage));
        memories.push_back(binding.memory);
    }
    return memories;
}
static_assert(TarnVkUsage(VulkanBinding::read) == TarnVkUsage::read &&
              TarnVkUsage(VulkanBinding::written) == TarnVkUsage::written);
}

// Nested lists are flattened in order: shape_block(4) of a tensor 20 wide and 10 high becomes 3,
// 20, 10, 4, 200.
VulkanWords::VulkanWords(std::initializer_list<VulkanWords> parts) {
    for (const VulkanWords& part : parts) all.insert(all.end(), part.all.begin(), part.all.end());
}

void VulkanHandles::clear(VulkanPipeline& pipeline) const {
    if (origin == prepared) tarn_vk_pipeline_destroy(pipeline.object);
    pipeline.object = nullptr;
}

void VulkanHandles::clear(VulkanBuffer& buffer) const {
    if (origin == prepared) tarn_vk_buffer_destroy(buffer.memory);
    buffer.memory = nullptr;
}

VulkanLayer::VulkanLayer(TarnNet* net, uint32_t layer, bool recording)
    : net(net), layer(layer), recording(recording), record(tarn_vk_net_index(net)), type(layer_type(net, layer)) {
    require(record != vk_not_attached, tarn_no_data);     // a model without a state of the net
}

VulkanTensor VulkanLayer::of_any_type(const TarnTensor& tensor) const {
    // Slots count from one, the pool's records from zero.
    return in_pool(net, tensor.slot - 1, described(tensor, shape_of(tensor)));
}

VulkanTensor VulkanLayer::in(uint32_t i) const {
    require(i < inputs(), tarn_bad_argument);
    require(input(net, layer, i).type == type && type != DataType::i32, tarn_unsupported);
    return of_any_type(input(net, layer, i));
}

VulkanTensor VulkanLayer::out(uint32_t i) const {
    require(i < outputs(), tarn_bad_argument);
    require(output(net, layer, i).type == type && type != DataType::i32, tarn_unsupported);
    return of_any_type(output(net, layer, i));
}

VulkanTensor VulkanLayer::scratch(VulkanScratch& kept, uint32_t index, const Shape& shape, DataType of) const {
    TarnTensor like = {};
    like.type = of;
    const VulkanTensor made = in_pool(net, index, described(like, shape));
    kept.memory = made.memory;
    return made;
}

TarnTensor& VulkanLayer::constant_of(uint32_t i, DataType wanted) const {
    TarnTensor* const found = constant(net, layer, i);
    require(found && found->type == (wanted == DataType::none ? type : wanted), tarn_bad_argument);
    return *found;
}

VulkanTensor VulkanLayer::vector(uint32_t i, uint32_t count, DataType wanted) const {
    TarnTensor& constant = constant_of(i, wanted);
    const Shape shape = shape_of(constant);
    // The count stands in N for a plain constant, and for an nchw one with a single channel;
    // otherwise in C, with N at 1. A plain constant of shape C = 64 would thus count as 1, which
    // is why adapt() in target.cpp moves the count to N.
    const bool in_n = constant.layout == TarnLayout::plain || (constant.layout == TarnLayout::nchw && shape.c == 1);
    require(in_n || (constant.layout == TarnLayout::nchw && shape.n == 1), tarn_bad_argument);
    require(shape.h == 1 && shape.w == 1 && shape.d == 1 && int64_t{in_n ? shape.n : shape.c} >= count,
            tarn_bad_argument);
    const TarnVkConstant data = stored(net, constant, shape, constant.layout);
    VulkanTensor made = described(constant, {.c = int32_t(count)});
    made.memory = once(constant, data, 1, [&] { return tarn_vk_tensor_upload(data, 1, record); });
    return within_its_memory(made);
}

VulkanTensor VulkanLayer::tensor(uint32_t i, Shape shape, DataType wanted) const {
    TarnTensor& constant = constant_of(i, wanted);
    const Shape own = shape_of(constant);
    require(constant.layout == TarnLayout::nchw || constant.layout == TarnLayout::plain, tarn_bad_argument);
    // N, C and D may be divided differently from the stored shape, as 1 × 8 read as 2 × 4, because
    // dense data keep their order; height and width may not.
    require(own.h == shape.h && own.w == shape.w && own.elements() == shape.elements(), tarn_bad_argument);
    const TarnVkConstant data = stored(net, constant, shape, TarnLayout::nchw);
    VulkanTensor made = described(constant, shape);
    made.memory = once(constant, data, 1, [&] { return tarn_vk_upload_tensor(data, record); });
    return within_its_memory(made);
}

VulkanTensor VulkanLayer::weights(uint32_t i, Shape shape, int groups) const {
    TarnTensor& constant = constant_of(i, is_quantised(type) ? DataType::u8 : type);
    require(shape_of(constant) == shape, tarn_bad_argument);
    require(shape.d == 1 ? is_vk_blocked(constant.layout) || constant.layout == vk_tap_major_3d
                         : constant.layout == vk_tap_major_3d,
            tarn_bad_argument);
    require(constant.layout != vk_tap_major_3d || groups < 2, tarn_unsupported);
    const TarnVkConstant data = stored(net, constant, shape, constant.layout);
    VulkanTensor made = described(constant, shape);
    made.memory = once(constant, data, groups, [&] { return tarn_vk_tensor_upload(data, groups, record); });
    return made;
}

VulkanTensor VulkanLayer::nothing(DataType wanted) const {
    VulkanTensor made = {.type = wanted == DataType::none ? type : wanted};
    if (tarn_vk_uses_images()) {
        made.memory = tarn_vk_stand_in(made.type, record);
        require(made.memory, tarn_no_room);
    }
    return made;
}

VulkanTensor VulkanLayer::slopes(uint32_t activation, uint32_t channels) const {
    require(Act(activation) <= Act::prelu, tarn_bad_argument);
    const DataType real = is_quantised(type) ? DataType::f32 : type;
    // Slopes are found from the end because the bias is optional: index 1 behind weights alone, 2
    // behind weights and bias.
    return Act(activation) == Act::prelu ? vector(constants() - 1, channels, real) : nothing(real);
}

void VulkanLayer::pass(VulkanPipeline& pipeline, TarnVkSize& local, const VulkanPass& pass) const {
    INVARIANT(pass.words.all.size() <= most_words);
    const TarnVkGroupLimits& limits = tarn_vk_context().device.groups;
    // A size of zeros hasn't been chosen yet, and one that was kept may break this device's
    // limits. The size is part of the plan, so keeping it spares a new pipeline when only the
    // shape changes.
    if (!limits.allow(local)) {
        TarnVkSize global = pass.global;
        local = pass.local ? tarn_vk_local_size(limits, *pass.local) : tarn_vk_local_size_for_shape(limits, global);
    }
    if (!tarn_vk_group_count(pass.global, local).fits(limits.max_count)) throw Outgrown();

    // The plan has the number of push words but not their values, so a new shape that changes only
    // those values keeps the pipeline.
    const TarnVkPipelinePlan plan = {pass.shader, pass.constants.all, marked(pass.bindings),
                                     uint32_t(pass.words.all.size()), local};
    if (!pipeline.object || pipeline.object->plan != plan) {
        // The old pipeline goes first and leaves null behind, so if the new one can't be made, the
        // state holds no dangling handle.
        VulkanHandles{VulkanHandles::prepared}(pipeline);
        pipeline.object =
            tarn_vk_pipeline_create(plan, pass.global, pass.type == DataType::none ? type : pass.type, record);
        require(pipeline.object != nullptr, tarn_no_backend);
    }
    // The plan doesn't hold the global size, so a pipeline that is kept must be told the new one
    // before it is dispatched.
    pipeline.object->global = pass.global;
    if (recording && pass.runs) tarn_vk_dispatch(pipeline.object, pass.words.all);
}
}
