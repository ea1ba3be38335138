// Models for Vulkan: its own choice of kernels, constants as its uploads read them, and a pool for all tensors.
#include "ops/frame/target.h"

#include "engine/backend.h"
#include "engine/partial_run.h"
#include "engine/runner.h"
#include "engine/vulkan/pool.h"
#include "ops/frame/vulkan/kernel.h"

namespace ops {
namespace {
TarnDevice* device() { return vulkan_device_table.get(&vulkan_device_table); }

// The cast holds only for a layer whose state already belongs to a record made by vulkan_kernel().
const VulkanBuilding& building(TarnNet* net, uint32_t layer) {
    return static_cast<const VulkanKernel*>(tarn_kernel_record(net, at<TarnLayer>(net, layer)->state))->building;
}

void begin(TarnNet* net) {
    uint32_t state = 0;
    vulkan_device_table.create_net_state(device(), net, &state);
    require(state, no_memory);
    net->net_state = state;
}

// The kernel is chosen here already: it knows which constants it wants.
void adapt(Finishing& f) {
    // Comes first because building() finds the kernel through the layer's state.
    if (const int status = tarn_layer_generate_op_env(device(), f.net, f.layer)) throw Fault(status);
    if (const auto own = building(f.net, f.layer).adapt) own(f);
    // Only a shape with nothing but C is turned: C = 64 becomes N = 64, where
    // VulkanLayer::vector() looks for a plain constant's count.
    for (Constant& constant : f.constants)                // a vector carries its count in N
        if (constant.layout == TarnLayout::plain && constant.shape == Shape{.c = constant.shape.c})
            constant.shape = {.n = constant.shape.c};
}

// Tensors are given back when their lifetime ends, so later ones can reuse their records. Planning
// is finished, and the workspace measured, only after the last layer.
void plan_pool(TarnNet* net) {
    each_lifetime(
        net,
        [&](uint32_t tensor) {
            require(!tarn_tensor_pool_acquire(net, net->net_state, tensor_at(net, tensor)), no_memory);
        },
        [&](uint32_t layer) {
            VulkanScratchPlan plan(net, layer);
            if (const auto plan_scratch = building(net, layer).plan_scratch) plan_scratch(plan);
        },
        [&](uint32_t tensor) { tarn_tensor_pool_release(net, net->net_state, tensor_at(net, tensor).slot - 1); });
    vk_net_state.finish_planning(net, net->net_state);
    net->workspace_size = uint32_t(tarn_partial_workspace_size(net));
}
}

// There must be a first constant to insert behind. PReLU's slopes move from index 1 to 2 and stay
// last, where VulkanLayer::slopes() looks for them. Beside quantised data the zeros are 32-bit
// integers.
void add_zero_bias(Finishing& f, Shape shape, TarnLayout layout) {
    Constant zeros(Role::bias, std::vector<float>(shape.elements()), shape, layout);
    zeros.store_as(is_quantised(f.in().type) ? DataType::i32 : f.in().type);
    f.constants.insert(f.constants.begin() + 1, zeros);
}

const Target vulkan_target = {Backend::vulkan, true, begin, adapt, [](const Finishing&) {}, plan_pool};
}
