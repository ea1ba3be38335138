// Describes the operators that weigh each element against others along an axis.
#pragma once
#include "ops/frame/act.h"
#include "ops/net_builder.h"

namespace ops {
Tensor softmax(NetBuilder& b, Tensor x, Dimension axis = dim_c);

// Along dim_c or dim_w. The indices are floats, or DataType::i32.
Tensor argmax(NetBuilder& b, Tensor x, Dimension axis = dim_c, DataType indices = DataType::f32);

// Along dim_c, or along dim_h, dim_w or both. The CPU takes H and W only together, and then has no extremes.
enum class Reduce : uint32_t { mean = 0, sum = 1, largest = 5, smallest = 6 };
Tensor reduce(NetBuilder& b, Tensor x, Reduce kind, const std::vector<Dimension>& axes);

// What follows a norm: a scale and a shift for each channel, both or neither, and then the activation.
struct NormOptions {
    float epsilon = 1e-5f;
    Floats scales = {}, shifts = {};
    Act act = Act::none;
    Floats slopes = {};
};
Tensor instance_norm(NetBuilder& b, Tensor x, const NormOptions& options = {});

// These three work along the channels.
Tensor lp_normalize(NetBuilder& b, Tensor x, float epsilon = 1e-12f);                    // to a length of 1
Tensor max_sum_norm(NetBuilder& b, Tensor x, float threshold, float epsilon = 0);
Tensor max_mask(NetBuilder& b, Tensor x);                                                // 1 or 0
}
