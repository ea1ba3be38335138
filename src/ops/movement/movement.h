// Describes the operators that give elements other places.
#pragma once
#include "ops/frame/act.h"
#include "ops/net_builder.h"

namespace ops {
struct ConcatOptions {
    Floats constant = {};                      // joins the end
    Shape constant_shape = {};
    Act act = Act::none;                       // of real data; bytes have their range instead
    Floats slopes = {};
};
// Bytes are brought into the output's range.
Tensor concat(NetBuilder& b, const std::vector<Tensor>& inputs, Dimension axis = dim_c, const ConcatOptions& options = {});

// What the channels of a block are sorted by: place in the block (blocks of 2 only), or channel of the output.
enum class DepthOrder : uint32_t { blocks_first, channels_first };
Tensor depth_to_space(NetBuilder& b, Tensor x, int block, DepthOrder order = DepthOrder::blocks_first);

Tensor shuffle_channel(NetBuilder& b, Tensor x, int groups);
}
