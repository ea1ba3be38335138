// The frame of a Vulkan record: from the one function that lists its passes, all that the engine calls.
//
//     void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
//         const VulkanTensor in = layer.in(), out = layer.out();
//         layer.pass(state, {.shader = "relu6", .bindings = {in.read(), out.written()}, ...});
//     }
//     const VulkanKernel vk_kernel_relu6 = vulkan_kernel<on_vulkan, 0x397, 56>();        // its ID; its state's bytes
//
// That function runs when the net is prepared, to make pipelines and upload constants, and again after every change of
// a shape or a caller's buffer, to record the dispatches. A forward only submits what has been recorded.
#pragma once
#include <cstring>

#include "ops/frame/vulkan/layer.h"

namespace ops {
struct Finishing;

// The pool while a model is written. All that a layer takes is its own while it runs.
class VulkanScratchPlan {
public:
    VulkanScratchPlan(TarnNet* net, uint32_t layer) : net(net), layer(layer) {}
    ~VulkanScratchPlan();

    template <class Parameters> Parameters& parameters() const { return *at<Parameters>(net, layer); }
    template <class State> State& state() const { return *at<State>(net, parameters<TarnLayer>().state); }
    const TarnTensor& in() const { return input(net, layer); }
    uint32_t take(Shape shape, DataType type);            // the index of its record; for the most that any input needs

    TarnNet* const net;
    const uint32_t layer;

private:
    std::vector<uint32_t> taken;
};

// What a record does while a model is written, without a device.
struct VulkanBuilding {
    void (*adapt)(Finishing&) = nullptr;                  // packs weights, adds the constants that shaders count on
    void (*plan_scratch)(VulkanScratchPlan&) = nullptr;
};

void add_zero_bias(Finishing& f, Shape shape, TarnLayout layout);     // as the second constant

struct VulkanKernel : TarnKernelRecord {
    VulkanBuilding building;
};

using VulkanPasses = void (*)(const VulkanLayer&, void* state);
int prepare_on_vulkan(TarnNet* net, uint32_t state, uint32_t layer, VulkanPasses passes);
// The first layer of a run begins the net's command buffer, the last one ends it.
int record_on_vulkan(TarnNet* net, uint32_t state, uint32_t layer, VulkanPasses passes);
template <class State> State state_of_passes(void (*)(const VulkanLayer&, State&));

// The state's record may leave out the zeros at its end.
template <auto passes, uint32_t id, uint32_t state_size>
constexpr VulkanKernel vulkan_kernel(VulkanBuilding building = {}) {
    using State = decltype(state_of_passes(passes));
    static_assert(sizeof(State) <= state_size);
    constexpr VulkanPasses list = [](const VulkanLayer& layer, void* state) {
        passes(layer, *static_cast<State*>(state));
    };

    VulkanKernel kernel = {{}, building};
    kernel.record = {RecordKind::kernel, id, state_size, nullptr, tarn_kernel_noop, Backend::vulkan};
    kernel.record.init = [](TarnNet*, void* state) {
        std::memset(state, 0, state_size);
        static_cast<State*>(state)->tag = named_by_id | id;
    };
    kernel.record.survey = [](TarnNet* net, uint32_t state, ModelPieces&) {
        at<State>(net, state)->list(VulkanHandles(VulkanHandles::stored));
    };
    kernel.prepare = [](TarnNet* net, uint32_t state, uint32_t layer, uint32_t) {
        return prepare_on_vulkan(net, state, layer, list);
    };
    kernel.unprepare = [](TarnNet* net, uint32_t state, uint32_t, uint32_t) -> int {
        at<State>(net, state)->list(VulkanHandles(VulkanHandles::prepared));
        return tarn_ok;
    };
    kernel.reshape = [](TarnNet* net, uint32_t state, uint32_t layer) {
        return record_on_vulkan(net, state, layer, list);
    };
    kernel.run = [](TarnNet*, uint32_t, uint32_t) -> int { return tarn_ok; };
    return kernel;
}
}
