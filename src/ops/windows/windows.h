// Describes the operators that take each output from a window of one plane: pooling and resizing.
#pragma once
#include "ops/frame/options.h"
#include "ops/net_builder.h"

namespace ops {
// How alike the two are, with a channel for each shift of the right one; shifts lie `step` columns apart.
Tensor cost_volume(NetBuilder& b, Tensor left, Tensor right, int shifts, int step = 1);

enum class PoolKind : uint32_t { max, average };
// When windows don't fit exactly. The last: up, but no window starts beyond the input.
enum class PoolRounding { down, up, up_inside };
struct PoolOptions {
    PoolKind kind = PoolKind::max;
    Extent window = 1, stride = 1;
    Pads pad = 0;
    PadMode pad_mode = PadMode::stored;
    PoolRounding rounding = PoolRounding::down;
    bool count_pads = false;                   // means take their pads for zeros; else only samples of the input count
    bool whole_plane = false;                  // the window is as large as the input
};
// Windows of up_inside are as large as their strides; with pads, its means count them. Those of PadMode::same never do.
// The CPU has no padded mean of 3 x 3 with a stride of 1 that doesn't count them.
Tensor pool(NetBuilder& b, Tensor x, const PoolOptions& options);
// The largest values, and their places.
std::vector<Tensor> pool_with_index(NetBuilder& b, Tensor x, const PoolOptions& options);
// Puts each value at its place in a plane of that size; the rest is 0.
Tensor unpool(NetBuilder& b, Tensor values, Tensor places, Extent size);

// Of a volume. A mean that doesn't count its pads always rounds down.
struct Pool3dOptions {
    PoolOptions plane;                         // whole_plane stands for the whole volume
    int window_d = 1, stride_d = 1, pad_front = 0, pad_back = 0;
};
Tensor pool3d(NetBuilder& b, Tensor x, const Pool3dOptions& options);

// Where samples lie: at their pixel's corner, in its middle, or so that the outermost ones of both sides coincide.
enum class Samples { plain, in_the_middle, at_corners };
Tensor resize_bilinear(NetBuilder& b, Tensor x, Extent size, Samples samples = Samples::plain);

// Which sample an output takes: the one before its place, the nearest, or the nearest with the outermost ones of both
// sides coinciding. The CPU doesn't know samples in the middle of their pixels.
enum class Nearest : uint32_t { before = 0, at_corners = 1, rounded = 2 };
Tensor resize_nearest(NetBuilder& b, Tensor x, Extent size, Nearest mode = Nearest::before, bool in_the_middle = false);

// A grid is {N, H, W, 2} with the result's H and W; for a volume {N, D, W, 3, H}, so that it lies as N, D, H, W, 3.
enum class GridSampling : uint32_t { linear, nearest };
enum class GridOutside : uint32_t { zeros, border, reflection };
struct GridOptions {
    GridSampling sampling = GridSampling::linear;
    GridOutside outside = GridOutside::zeros;
    bool align_corners = false;                // ±1 are the centres of the outer samples, not their outer edges
};
Tensor grid_sample(NetBuilder& b, Tensor x, Tensor grid, const GridOptions& options = {});
Tensor grid_sample(NetBuilder& b, Tensor x, Floats grid, Shape grid_shape, const GridOptions& options = {});

// The grid's channels hold all levels of one coefficient, then those of the next.
Tensor bilateral_slice(NetBuilder& b, Tensor grid, Tensor guide, Tensor image, int levels, bool has_offset);
}
