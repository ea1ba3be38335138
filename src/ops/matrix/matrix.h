// Describes the operators that multiply matrices.
//
//     x = inner_product(b, x, {.act = Act::relu}, weights, bias);
//     x = matmul(b, queries, keys);
#pragma once
#include "ops/frame/act.h"
#include "ops/frame/options.h"
#include "ops/net_builder.h"

namespace ops {
// The weights have a row for each output, as long as an item, or as a row of the input. The CPU takes bytes only item
// by item.
struct InnerProductOptions {
    bool per_row = false;                     // each row of the input gives one of the output
    Extent plane = 1;                         // else an item's outputs fill channels of this size
    Act act = Act::none;
    Floats slopes = {};                       // one for each channel of the output
};
Tensor inner_product(NetBuilder& b, Tensor x, const InnerProductOptions& options, Floats weights, Floats bias = {});

// Plane by plane. The second operand, or a constant first one, may have one item or channel that serves all. Before a
// constant, an input of single samples is one row for each item, which lies along the channels.
struct MatMulOptions {
    Act act = Act::none;
    Floats slopes = {};                       // one for each channel of the output
};
struct ConstantMatrix {
    Floats values;
    Shape shape;
};
Tensor matmul(NetBuilder& b, Tensor left, Tensor right, const MatMulOptions& options = {});
Tensor matmul(NetBuilder& b, const ConstantMatrix& left, Tensor right, const MatMulOptions& options = {});
Tensor matmul(NetBuilder& b, Tensor left, const ConstantMatrix& right, const MatMulOptions& options = {});

// Of each plane. On OpenCL it has to fit a work group: 16 × 16 does on most GPUs.
Tensor inverse(NetBuilder& b, Tensor x);

// The input is {N, 1, times, inputs}. For U units there are 4 · U biases, and as many rows of each kind of weights.
Tensor lstm(NetBuilder& b, Tensor x, Floats input_weights, Floats output_weights, Floats bias);
}
