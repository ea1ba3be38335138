// Runs the kernel of a net's last inner layer alone, on what a whole run has left in its inputs.
//
//     LastLayer layer(b, {x}, relu(b, x));
//     compare("ReLU", layer, "memcpy", ...);
#pragma once
#include <cstdlib>

#include "engine/engine_model.h"
#include "ops/net_builder.h"

namespace ops {
class LastLayer {
public:
    // The inputs become outputs too, so that the plan keeps them.
    LastLayer(NetBuilder& b, const std::vector<Tensor>& inputs, Tensor result) {
        size_t most = b.shape(result).elements();
        b.output(result);
        for (const Tensor x : inputs) b.output(x), most = std::max(most, b.shape(x).elements());
        const Blobs blobs = b.finish(Backend::cpu);
        check(model.open(nullptr, blobs.graph, blobs.weights));
        TarnNet* const net = model.net();
        source.resize(most), target.resize(most);
        for (size_t i = 0; i < most; ++i) source[i] = float(i * 7919 % 1000) / 125 - 4;
        for (uint32_t i = 0; i < inputs.size(); ++i) Tarn_Net_SetInputData(net, i, source.data());
        for (uint32_t i = 0; i <= inputs.size(); ++i) Tarn_Net_SetOutputData(net, i, target.data());
        check(Tarn_Net_Forward(net, nullptr));
    }

    void operator()() const {
        TarnNet* const net = model.net();
        const uint32_t layer = entries(net, net->layers).back(), state = at<TarnLayer>(net, layer)->state;
        check(tarn_kernel_record(net, state)->run(net, state, layer));
    }

    std::vector<float> source, target;        // the caller's buffers

private:
    static void check(int status) {
        if (status) std::exit(status);
    }

    EngineModel model;
};
}
