// Describes the operators that give elements other places.
#pragma once
#include "ops/frame/act.h"
#include "ops/frame/border_mode.h"
#include "ops/frame/options.h"
#include "ops/net_builder.h"

namespace ops {
struct ConcatOptions {
    Floats constant = {};                      // joins the end
    Shape constant_shape = {};
    Act act = Act::none;                       // of real data; bytes have their range instead
    Floats slopes = {};
};
// Bytes are brought into the output's range.
Tensor concat(NetBuilder& b, const std::vector<Tensor>& inputs, Dimension axis = dim_c,
              const ConcatOptions& options = {});

// A channel of the first input, one of the second, and so on. Bytes as in a concat. The CPU takes two inputs, and
// doesn't activate.
Tensor interleave(NetBuilder& b, const std::vector<Tensor>& inputs, Act act = Act::none, Floats slopes = {});

// Appends channels that hold this value.
Tensor const_expand(NetBuilder& b, Tensor x, int channels, float value);

// The second piece begins at the first point, and so on; or the pieces are equal.
std::vector<Tensor> slice(NetBuilder& b, Tensor x, Dimension axis, const std::vector<int>& points);
std::vector<Tensor> split(NetBuilder& b, Tensor x, Dimension axis, int pieces);

// The CPU cuts either the channels, or the rows with or without the columns.
struct Cut {
    Dimension axis;
    int begin, end, step = 1;                  // negative places count from the end
};
Tensor strided_slice(NetBuilder& b, Tensor x, const std::vector<Cut>& cuts);

// Of a tensor or a semi-planar image. Where the window overhangs, the edge repeats.
struct CropWindow {
    int top, left, height, width;
};
Tensor crop(NetBuilder& b, Tensor x, CropWindow window);

struct PadOptions {
    Pads pad = 0;                              // negative amounts cut
    int front = 0, back = 0;                   // along D
    BorderMode mode = BorderMode::constant;
    float value = 0;
};
Tensor pad3d(NetBuilder& b, Tensor x, const PadOptions& options);
Tensor pad(NetBuilder& b, Tensor x, const PadOptions& options);        // of GPUs, and not along D

// One index for each output, or a list with one for each place along the axis. The CPU wants them as int32.
enum class IndexForm : uint32_t { tensor, list };
Tensor gather(NetBuilder& b, Tensor x, Tensor indices, Dimension axis, IndexForm form = IndexForm::tensor);

// What the channels of a block are sorted by: place in the block (to space: blocks of 2 only), or channel in space.
enum class DepthOrder : uint32_t { blocks_first, channels_first };
Tensor depth_to_space(NetBuilder& b, Tensor x, int block, DepthOrder order = DepthOrder::blocks_first);
Tensor space_to_depth(NetBuilder& b, Tensor x, int block, DepthOrder order = DepthOrder::blocks_first);

// Each place of a block has an item of its own.
Tensor space_to_batch(NetBuilder& b, Tensor x, int block);
Tensor batch_to_space(NetBuilder& b, Tensor x, int block);

Tensor shuffle_channel(NetBuilder& b, Tensor x, int groups);

Tensor identity(NetBuilder& b, Tensor x);
Tensor flatten(NetBuilder& b, Tensor x);

// An extent of 0 is the input's, one of −1 what remains. A D above 1 gives a volume.
enum class ElementOrder { channels_first, channels_last };
Tensor reshape(NetBuilder& b, Tensor x, Shape target, ElementOrder order = ElementOrder::channels_first);
// An axis of length 1 goes, or comes. Those of a volume count as N, C, D, H, W.
Tensor squeeze(NetBuilder& b, Tensor x, int axis);
Tensor unsqueeze(NetBuilder& b, Tensor x, int axis);

// The input's axis for each of the output's. A transpose has four, or five that count as N, C, D, H, W.
Tensor permute(NetBuilder& b, Tensor x, const std::array<Dimension, 4>& order);
Tensor transpose(NetBuilder& b, Tensor x, const std::vector<uint32_t>& order);

// So many times along each axis; or until a shape is full.
Tensor tile(NetBuilder& b, Tensor x, Shape repeats);
Tensor tile_to(NetBuilder& b, Tensor x, Shape full);

// Only real data can be scaled.
Tensor upsample(NetBuilder& b, Tensor x, int factor, float scale = 1);
Tensor upsample3d(NetBuilder& b, Tensor x, Extent factor, int factor_d);

// The number by which layers name a dimension of this tensor: those of a volume count as N, C, D, H, W.
inline int axis_number(Shape shape, Dimension axis) {
    constexpr int in_a_volume[dimensions] = {0, 1, 3, 4, 2};
    return shape.d > 1 ? in_a_volume[axis] : axis;
}
}
