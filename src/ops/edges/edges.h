// Describes the operators that hand tensors to another engine, and take them back. A net's own inputs and outputs are
// the builder's.
//
//     x = layout_export(b, x, {.mode = Exchange::fixed_point, .factor = 256},
//                       {.type = DataType::i32, .align = {{8, 1, 1, 1, 1}}});
//     x = layout_convert(b, x, {.mode = Exchange::fixed_point, .factor = 256}, {.type = DataType::f32});
#pragma once
#include "ops/net_builder.h"

namespace ops {
// The form of the other engine's tensor. Stored layers have further numbers for some: 1 and 5 for the first, 9 and 10
// for the last.
enum class Exchange : uint32_t {
    fixed_point = 0,          // whole numbers; the tensor's alignments round up its rows ([0]) or its channels ([2])
    channels_last = 2,        // where that tensor has layout nhwc; else as the next
    dense = 3,                // planes without gaps
    margins = 4,              // has a shape rule, but no kernel
    as_it_is = 8,             // channels last, unless both sides have one layout and the same alignments
};

struct ExchangeOptions {
    Exchange mode = Exchange::dense;
    uint32_t factor = 1;      // of 32-bit fixed point: the number that stands for 1.0
};
Tensor layout_export(NetBuilder& b, Tensor x, const ExchangeOptions& options, const Format& format = {});
Tensor layout_convert(NetBuilder& b, Tensor x, const ExchangeOptions& options, const Format& format = {});

// A graph that was compiled for another runtime (subnet.h). The formats of its outputs give their shapes.
std::vector<Tensor> subnet(NetBuilder& b, const std::vector<Tensor>& inputs, uint32_t subtype,
                           std::span<const uint8_t> blob, const std::vector<Format>& outputs);
}
