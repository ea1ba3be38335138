// Runs a described net on the CPU, for one result of bytes.
#pragma once
#include "../open_net.h"
#include "common/check.h"
#include "frame.h"

struct Outcome {
    int status;
    Plain values;
};

// The buffers end with their last elements, so that the sanitizer sees a step beyond.
inline Outcome outcome(Net& net, Tensor result, TarnLayout layout = TarnLayout::nchw) {
    net.b.output(result);
    OpenNet opened(net.b.write(Backend::cpu));
    if (opened.status) return {opened.status, Shape{}};
    std::deque<Constant> inputs;
    for (const Value& x : net.inputs) {
        Constant& buffer = inputs.emplace_back(Role::as_given, x.data, x.shape);
        buffer.store_as(net.b.record(x).type);
        Tarn_Net_SetInputData(opened.net, uint32_t(inputs.size() - 1), buffer.bytes.data());
    }
    Plain values(net.b.shape(result));
    std::vector<uint8_t> bytes(values.data.size());
    Tarn_Net_SetOutputLayout(opened.net, 0, uint32_t(layout));
    Tarn_Net_SetOutputData(opened.net, 0, bytes.data());
    const int status = Tarn_Net_Forward(opened.net, nullptr);
    EXPECT_EQ(guarded([&] { return net.b.finish(Backend::cpu), 0; }), status);
    values.data.assign(bytes.begin(), bytes.end());
    return {status, values};
}
