// Describes the operators that weigh each element against others along an axis.
#pragma once
#include "ops/frame/act.h"
#include "ops/net_builder.h"

namespace ops {
Tensor softmax(NetBuilder& b, Tensor x, Dimension axis = dim_c);

// Along dim_c, dim_w (not on OpenCL) or all places (not on the CPU). The indices are real numbers, or DataType::i32.
inline constexpr Dimension all_places = Dimension(7);         // of a channel; the result is a row of d, h and w
Tensor argmax(NetBuilder& b, Tensor x, Dimension axis = dim_c, DataType indices = DataType::f32);
Tensor argmin(NetBuilder& b, Tensor x, Dimension axis = dim_c, DataType indices = DataType::f32);

// The k largest values, and their indices. OpenCL takes dim_h alone.
std::vector<Tensor> top_k(NetBuilder& b, Tensor x, int k, Dimension axis = dim_h, DataType indices = DataType::f32);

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
// On OpenCL these two keep their statistics in the external object, if the net has one: from its byte 128 on,
// layer after layer, each in two runs of 64 · N · C bytes, rounded up to 128.
Tensor instance_norm(NetBuilder& b, Tensor x, const NormOptions& options = {});
// Multiplies by `times` and adds `plus`, both of the input's shape, before the activation.
Tensor instance_norm_mad(NetBuilder& b, Tensor x, Tensor times, Tensor plus, const NormOptions& options = {});

Tensor group_norm(NetBuilder& b, Tensor x, int groups, const NormOptions& options = {});
enum class NormOver { row, item };
Tensor layer_norm(NetBuilder& b, Tensor x, NormOver over, NormOptions options = {});

// These three work along the channels.
Tensor lp_normalize(NetBuilder& b, Tensor x, float epsilon = 1e-12f);                    // to a length of 1
Tensor max_sum_norm(NetBuilder& b, Tensor x, float threshold, float epsilon = 0);
Tensor max_mask(NetBuilder& b, Tensor x);                                                // 1 or 0
}
