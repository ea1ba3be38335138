// A net of one input on a GPU. After a first run it has no buffers of a caller's, so its edges do nothing.
//
//     const DeviceNet net(b, Backend::vulkan, shape);
//     const double time = fastest(net, device_turns);
#pragma once
#include <cstdlib>
#include <vector>

#include "bench.h"
#include "engine/engine.h"
#include "ops/net_builder.h"

constexpr int device_turns = 15;

inline void check(bool holds) {
    if (!holds) std::puts("The device has failed."), std::exit(1);
}

class DeviceNet {
public:
    // `finish` waits for a device on which a forward only queues the work.
    DeviceNet(const ops::NetBuilder& b, ops::Backend backend, const ops::Shape& input, int (*finish)() = nullptr)
        : model(b.finish(backend)), finish(finish) {
        check(!Tarn_Net_CreateEx(&net, model.graph.data(), uint32_t(model.graph.size()), model.weights.data(),
                                 uint32_t(model.weights.size()), nullptr));
        std::vector<float> ones(input.elements(), 1);
        Tarn_Net_SetInputData(net, 0, ones.data());
        (*this)();
        Tarn_Net_SetInputData(net, 0, nullptr);
    }
    DeviceNet(const DeviceNet&) = delete;
    ~DeviceNet() { Tarn_Net_Release(net); }

    void operator()() const { check(!Tarn_Net_Forward(net, nullptr) && !(finish && finish())); }

    TarnNet* net = nullptr;

private:
    ops::Blobs model;
    int (*finish)();
};
