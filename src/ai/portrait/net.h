// One network of a segmentation model, as the library sees it: pictures of bytes go in, planes of floats come out.
//
//     run_forward(net, {picture, guide}, {scores});          // throws its Fault
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "common/check.h"

struct QSegLayerDesc {
    static constexpr int most_channels = 7;                // of an input that is normalised

    int32_t d0 = 0, d1 = 0, d2 = 0;                        // height, width, channels
    std::array<float, most_channels> mean = {}, scale = {};   // the network sees (byte - mean) / scale
    bool activated = false;                                // an output that holds probabilities already
    bool raw_bytes = false;                                // an input that takes the bytes as they are

    size_t pixels() const { return size_t(d0) * size_t(d1); }
    size_t values() const { return pixels() * size_t(d2); }
};
using QSegLayers = std::vector<QSegLayerDesc>;

enum QSegLayout : int32_t { qseg_interleaved, qseg_planar };

class QSegNet {
public:
    QSegNet(QSegLayers inputs, QSegLayers outputs) : inputs(std::move(inputs)), outputs(std::move(outputs)) {}
    virtual ~QSegNet() = default;

    virtual int create() { return not_implemented; }
    // A buffer for each input and output. The shapes are null, or five numbers for each input.
    virtual int forward(const uint8_t* const*, float* const*, int32_t /*layout*/, const int32_t* /*shapes*/) {
        return not_implemented;
    }
    virtual int release() { return not_implemented; }

    const QSegLayers inputs, outputs;

private:
    static constexpr int not_implemented = -1;
};

inline void run_forward(QSegNet& net, const std::vector<const uint8_t*>& inputs, const std::vector<float*>& outputs) {
    const int status = net.forward(inputs.data(), outputs.data(), qseg_interleaved, nullptr);
    require(status == ok, status);
}
