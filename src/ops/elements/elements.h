// Describes the operators that work element by element.
#pragma once
#include "ops/frame/act.h"
#include "ops/net_builder.h"

namespace ops {
enum class Combine : uint32_t { product = 0, sum = 1, max = 2, min = 4, difference = 5, quotient = 6 };    // 4, 5: GPUs
struct EltwiseOptions {
    Floats constant = {};                      // with a single input: the other operand, one for each channel
    Act act = Act::none;                       // of bytes on the CPU, here and below: only what their range implies
    Floats slopes = {};
};
Tensor eltwise(NetBuilder& b, const std::vector<Tensor>& inputs, Combine operation, const EltwiseOptions& options = {});

// One factor and bias for each channel, or for each element. `kernel` may be one of op_scale's further records.
Tensor scale(NetBuilder& b, Tensor x, Floats factor, Floats bias = {}, Act act = Act::none, Floats slopes = {},
             Operator::Kernel kernel = nullptr);

// Each plane of x times the first element of that plane of `factors`, plus the addend.
struct ChannelScaleOptions {
    std::optional<Tensor> addend = {};
    Act act = Act::none;
    Floats slopes = {};                        // one, or one for each channel
};
Tensor channel_scale(NetBuilder& b, Tensor factors, Tensor x, const ChannelScaleOptions& options = {});

Tensor relu(NetBuilder& b, Tensor x);
Tensor relu6(NetBuilder& b, Tensor x);
Tensor prelu(NetBuilder& b, Tensor x, Floats slopes);                     // one, or one for each channel
Tensor sigmoid(NetBuilder& b, Tensor x);
Tensor tanh(NetBuilder& b, Tensor x);
Tensor hardswish(NetBuilder& b, Tensor x);
Tensor hard_sigmoid(NetBuilder& b, Tensor x, float slope, float offset);
Tensor elu(NetBuilder& b, Tensor x, float alpha);
Tensor softplus(NetBuilder& b, Tensor x);

enum class GeluForm : uint32_t { exact, by_tanh };
Tensor gelu(NetBuilder& b, Tensor x, GeluForm form = GeluForm::exact);

enum class MathFunction : uint32_t { absolute, negation, exp, log, root, power, reciprocal };
Tensor math(NetBuilder& b, Tensor x, MathFunction function, float exponent = 0);

// The largest of some lines: equally many for each channel, one channel after the other.
Tensor gman(NetBuilder& b, Tensor x, Floats slopes, Floats offsets);

// 1 where it holds, else 0. A constant has one value, or one for each element.
enum class Relation : uint32_t { equal, unequal, less, at_most, greater, at_least };
Tensor compare(NetBuilder& b, Tensor x, Relation relation, Tensor other);
Tensor compare(NetBuilder& b, Tensor x, Relation relation, Floats other);

// With numbers for each channel.
Tensor clamp(NetBuilder& b, Tensor x, Floats lower, Floats upper);
Tensor normalize(NetBuilder& b, Tensor x, Floats mean, Floats scale);     // bytes count as 0 … 255, and become floats
Tensor unnormalize(NetBuilder& b, Tensor x, Floats mean, Floats scale);   // on Vulkan: x / scale + mean

Tensor equal_select(NetBuilder& b, Tensor x, Tensor other);
Tensor dequantize(NetBuilder& b, Tensor x);                               // bytes to floats
Tensor cast(NetBuilder& b, Tensor x);                                     // floats to int32
}
