// Runs the kernel of a net's last inner layer alone, on what a whole run has left in its inputs.
//
//     LastLayer layer(b, {x}, relu(b, x));
//     compare("ReLU", layer, "memcpy", ...);
#pragma once
#include <cstdlib>

#include "engine/engine.h"
#include "ops/net_builder.h"

namespace ops {
class LastLayer {
public:
    // The inputs become outputs too, so that the plan keeps them.
    LastLayer(NetBuilder& b, const std::vector<Tensor>& inputs, Tensor result) {
        size_t most = b.shape(result).elements();
        b.output(result);
        for (const Tensor x : inputs) b.output(x), most = std::max(most, b.shape(x).elements());
        model = b.finish(Backend::cpu);
        workspace.resize(size_t(Tarn_Net_GetInfo(model.graph.data(), info_workspace_size)));
        check(Tarn_Net_Create(&net, model.graph.data(), uint32_t(model.graph.size()), model.weights.data(),
                              uint32_t(model.weights.size()), workspace.data(), uint32_t(workspace.size()), nullptr));
        source.resize(most), target.resize(most);
        for (size_t i = 0; i < most; ++i) source[i] = float(i * 7919 % 1000) / 125 - 4;
        for (uint32_t i = 0; i < inputs.size(); ++i) Tarn_Net_SetInputData(net, i, source.data());
        for (uint32_t i = 0; i <= inputs.size(); ++i) Tarn_Net_SetOutputData(net, i, target.data());
        check(Tarn_Net_Forward(net, nullptr));
    }
    LastLayer(const LastLayer&) = delete;
    ~LastLayer() { Tarn_Net_Release(net); }

    void operator()() const {
        const uint32_t layer = entries(net, net->layers).back(), state = at<TarnLayer>(net, layer)->state;
        check(tarn_kernel_record(net, state)->run(net, state, layer));
    }

    std::vector<float> source, target;        // the caller's buffers

private:
    static void check(int status) {
        if (status) std::exit(status);
    }

    Blobs model;
    std::vector<std::byte> workspace;
    TarnNet* net = nullptr;
};
}
