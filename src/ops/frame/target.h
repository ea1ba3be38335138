// What writing a model asks of the back end that it is written for. No device is needed.
#pragma once
#include <functional>
#include <map>

#include "ops/frame/constant.h"
#include "ops/frame/layer.h"

namespace ops {
struct Blobs {
    std::vector<std::byte> graph, weights;
};

// One layer while its model is written. Its tensors have their types and scales, its inputs their alignments; its
// constants are stored by their roles, and may still be changed, packed or added to.
struct Finishing {
    TarnNet* net;
    uint32_t layer;
    Backend backend;
    std::vector<Constant> constants;
    const TarnKernelRecord* kernel;               // null: the back end's choice
    std::function<void()> then = {};              // runs once the layer has its constants and its kernel's state

    template <class Parameters> Parameters& parameters() const { return *at<Parameters>(net, layer); }
    template <class State> State& state() const { return *at<State>(net, parameters<TarnLayer>().state); }
    TarnTensor& in(size_t i = 0) const { return input(net, layer, i); }
    TarnTensor& out(size_t i = 0) const { return output(net, layer, i); }
};

// A step for one layer, whose name its Fault gets for a reason: "HardSwish, layer 3 of 7, is refused with 101".
void step_for_layer(TarnNet* net, uint32_t layer, const std::function<void()>& step);

// The steps come in this order, `adapt` and `choose` for each layer in turn. Each throws its Fault.
struct Target {
    Backend backend;
    bool requantises_everywhere;                  // also where it only moves data
    void (*begin)(TarnNet*);                      // makes the net's state
    void (*adapt)(Finishing&);                    // after the layer's own hook: constants, as this back end reads them
    void (*choose)(const Finishing&);             // makes the layer's state
    void (*plan)(TarnNet*);                       // the memory of tensors and scratch, and the size of the workspace
    // Asks the kernels of the written model whether they run. Null: those of OpenCL have been asked by `plan`, those of
    // Vulkan need a device for their answer, and an accelerator has an engine of its own.
    void (*rehearse)(const Blobs&) = nullptr;
    Backend kernels = backend;                    // whose records the model names: an accelerator's is the CPU's
};
extern const Target cpu_target, opencl_target, vulkan_target, dsp_target, vpu_target;

// Tells when each tensor is written and when it has been read for the last time, in the order in which layers run: the
// one plan behind workspaces and pools.
using Visit = std::function<void(uint32_t)>;
std::map<uint32_t, uint32_t> last_readers(TarnNet* net);          // by tensor: the layer
void each_lifetime(TarnNet* net, const Visit& begin_tensor, const Visit& run_layer, const Visit& end_tensor);
}
