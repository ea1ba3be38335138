// Describes the operators that work element by element.
#pragma once
#include "ops/frame/act.h"
#include "ops/net_builder.h"

namespace ops {
enum class Combine : uint32_t { product = 0, sum = 1, max = 2, min = 4, difference = 5, quotient = 6 };    // 4, 5: GPUs
struct EltwiseOptions {
    Floats constant = {};                      // with a single input: the other operand, one for each channel
    Act act = Act::none;
    Floats slopes = {};
};
Tensor eltwise(NetBuilder& b, const std::vector<Tensor>& inputs, Combine operation, const EltwiseOptions& options = {});

// One factor and bias for each channel, or for each element.
Tensor scale(NetBuilder& b, Tensor x, Floats factor, Floats bias = {}, Act act = Act::none, Floats slopes = {});

Tensor sigmoid(NetBuilder& b, Tensor x);
Tensor hardswish(NetBuilder& b, Tensor x);
}
