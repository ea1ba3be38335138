// Describes convolutions and deconvolutions to the builder.
#pragma once
#include "ops/frame/act.h"
#include "ops/frame/border_mode.h"
#include "ops/frame/options.h"
#include "ops/net_builder.h"

namespace ops {
struct ConvOptions {
    Extent kernel = 1, stride = 1, dilation = 1;
    Pads pad = 0;
    PadMode pad_mode = PadMode::stored;
    BorderMode border = BorderMode::constant;
    float border_value = 0;
    int groups = 1;
    Act act = Act::none;
    Floats slopes = {};                        // of Act::prelu, one for each output channel
    bool winograd_on_opencl = false;           // for a window of 3 × 3 without strides, dilations or groups

    // Only the CPU heeds these. Left alone, it packs what it can, and transforms real weights where that is quicker.
    std::optional<TarnLayout> layout = {};     // of the weights; one that can't serve the layer is a bad argument
    bool direct = false;                       // the direct record, with plain weights
    bool per_channel = false;                  // bytes: the weights of each output channel get a range of their own
};
// Weights: output channel, input channel of the group, kernel row, kernel column. Without a bias: zeros.
// On the CPU, bytes take only an activation that their range implies; and a window of the direct record's table, only
// a border of 0.
Tensor conv(NetBuilder& b, Tensor x, const ConvOptions& options, Floats weights, Floats bias = {});
// Weights that the net works out itself: a plane for each output channel and input channel of the group.
Tensor conv(NetBuilder& b, Tensor x, const ConvOptions& options, Tensor weights, Floats bias = {});

struct DeconvOptions {
    Extent kernel = 1, stride = 1, dilation = 1;
    Pads pad = 0;                              // taken off the result, and
    Pads out_pad = 0;                          // added to it again
    PadMode pad_mode = PadMode::stored;
    int groups = 1;
    Act act = Act::none;
    Floats slopes = {};
};
Tensor deconv(NetBuilder& b, Tensor x, const DeconvOptions& options, Floats weights, Floats bias = {});
// Here the planes of input channels come first.
Tensor deconv(NetBuilder& b, Tensor x, const DeconvOptions& options, Tensor weights, Floats bias = {});
}
