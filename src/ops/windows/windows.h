// Describes the operators that take each output from a window of one plane: pooling and resizing.
#pragma once
#include "ops/frame/options.h"
#include "ops/net_builder.h"

namespace ops {
enum class PoolKind : uint32_t { max, average };
// When windows don't fit exactly. The last: up, but no window starts beyond the input.
enum class PoolRounding { down, up, up_inside };
struct PoolOptions {
    PoolKind kind = PoolKind::max;
    Extent window = 1, stride = 1;
    Pads pad = 0;
    PadMode pad_mode = PadMode::stored;
    PoolRounding rounding = PoolRounding::down;
    bool count_pads = false;                   // means divide by the whole window, not by its samples of the input
    bool whole_plane = false;                  // the window is as large as the input
};
Tensor pool(NetBuilder& b, Tensor x, const PoolOptions& options);
// The largest values, and their places.
std::vector<Tensor> pool_with_index(NetBuilder& b, Tensor x, const PoolOptions& options);

// Where samples lie: at their pixel's corner, in its middle, or so that the outermost ones of both sides coincide.
enum class Samples { plain, in_the_middle, at_corners };
Tensor resize_bilinear(NetBuilder& b, Tensor x, Extent size, Samples samples = Samples::plain);
}
