// Describes a convolution of a volume to the builder.
#pragma once
#include "ops/convolution/convolution.h"

namespace ops {
// A number for all three directions, or one for each: .stride = 2, .kernel = {1, 3, 3}.
struct Extent3d {
    constexpr Extent3d(int all) : d(all), h(all), w(all) {}
    constexpr Extent3d(int d, int h, int w) : d(d), h(h), w(w) {}
    bool operator==(const Extent3d&) const = default;
    int d, h, w;
};

// Of weights on the CPU, as their tensor's layout says.
enum class Conv3dLayout : uint32_t {
    plain = 20,           // one group, and the windows of a table
    blocks = 32,          // of 4 output channels, group by group: any layer
    winograd = 44,        // one group, 3 x 3 x 3 with stride and dilation 1
    matrix = 45,          // blocks again, of one group
};

struct Conv3dOptions {
    Extent3d kernel = 1, stride = 1, dilation = 1;
    Extent3d pad_begin = 0, pad_end = 0;
    PadMode pad_mode = PadMode::stored;
    BorderMode border = BorderMode::constant;
    float border_value = 0;
    int groups = 1;
    Act act = Act::none;
    Floats slopes = {};                        // of Act::prelu, one for each output channel
    bool winograd_on_opencl = false;           // for slices of 3 × 3, without strides, dilations or groups

    // Only the CPU heeds it. Left alone, it takes blocks, and transforms floats from 16 channels on.
    std::optional<Conv3dLayout> layout = {};   // one that can't serve the layer is a bad argument
};
// Weights: output channel, input channel of the group, kernel slice, row and column. Without a bias: zeros.
// On the CPU, bytes take only an activation that their range implies.
Tensor conv3d(NetBuilder& b, Tensor x, const Conv3dOptions& options, Floats weights, Floats bias = {});
}
