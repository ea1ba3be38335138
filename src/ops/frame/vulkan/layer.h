// A layer as its Vulkan record sees it: tensors and constants on the device, and the place where passes are listed.
//
// Whatever is asked for is checked first, so that a shader never meets less memory than its words tell of. All of it
// throws a Fault: 1 for a tensor that has outgrown the pool, or no memory; 2 for one that is missing or doesn't fit;
// 3 for a shader that can't be had; 5 for a place that the pool doesn't have; 101 for a type.
#pragma once
#include "common/check.h"
#include "ops/frame/act.h"
#include "ops/frame/layer.h"
#include "ops/frame/vulkan/pass.h"
#include "ops/frame/vulkan/state.h"

namespace ops {
// Shapes may change: this isn't the model's fault.
struct Outgrown : Fault {
    Outgrown() : Fault(tarn_no_room) {}
};

class VulkanLayer {
public:
    VulkanLayer(TarnNet* net, uint32_t layer, bool recording);

    template <class Parameters> Parameters& parameters() const { return *at<Parameters>(net, layer); }
    uint32_t inputs() const { return input_count(net, layer); }
    uint32_t outputs() const { return output_count(net, layer); }
    uint32_t constants() const { return constant_count(net, layer); }

    // Of the layer's type, which isn't i32: its shaders would have the names of those for floats.
    VulkanTensor in(uint32_t i = 0) const;
    VulkanTensor out(uint32_t i = 0) const;
    VulkanTensor of_any_type(const TarnTensor& tensor) const;
    // In the record of the pool that was planned for it.
    VulkanTensor scratch(VulkanScratch& kept, uint32_t index, const Shape& shape, DataType type) const;

    // Constants, uploaded when they are first asked for. Where the type is none, they have the layer's.
    VulkanTensor vector(uint32_t i, uint32_t count, DataType type = DataType::none) const;
    VulkanTensor tensor(uint32_t i, Shape shape, DataType type = DataType::none) const;      // stored densely
    // Packed tap-major; the shape's C counts the inputs of one group. A shader takes them as a 3-D image only.
    VulkanTensor weights(uint32_t i, Shape shape, int groups) const;
    // For a binding that isn't used: without memory, or an image of zeros.
    VulkanTensor nothing(DataType type = DataType::none) const;
    // The last constant, where the activation wants one for each channel; else nothing.
    VulkanTensor slopes(uint32_t activation, uint32_t channels) const;

    // Makes the pipeline unless it has one like it, and records the dispatch when the net is being recorded. A local
    // size is chosen once; it is kept as long as the device allows it.
    void pass(VulkanPipeline& pipeline, TarnVkSize& local, const VulkanPass& pass) const;
    void pass(VulkanState& state, const VulkanPass& only) const { pass(state.pipeline, state.local, only); }

    TarnNet* const net;
    const uint32_t layer;
    const bool recording;             // else it is being prepared
    const uint32_t record;            // the net's, in the context
    const DataType type;              // of the first output; an output layer's is that of its input

private:
    TarnTensor& constant_of(uint32_t i, DataType wanted) const;
};
}
