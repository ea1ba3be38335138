// ReLU, ReLU6 and PReLU on floats or halves: as a layer of their own, or over the result of another.
#pragma once
#include "ops/frame/act.h"
#include "ops/frame/layer.h"

namespace ops {
// Over all items of an output, in place. Slopes are the layer's last constant, one for each channel.
int activate(TarnNet* net, uint32_t layer, const TensorView& out, uint32_t kind);

// Of PReLU.
struct Slopes {
    const void* data = nullptr;
    DataType type = DataType::none;
    bool shared = false;              // one serves all channels

    float operator[](int channel) const;
};
// A constant of the type of `out`; halves also take floats. Without data where it holds too few.
Slopes slopes_in(TarnNet* net, uint32_t layer, size_t constant, const TensorView& out, bool shared = false);

// Both views have the same type and shape, and may be the same. 2: no such kind, or a PReLU without slopes.
int activate(const TensorView& in, const TensorView& out, Act kind, const Slopes& slopes = {});
}
