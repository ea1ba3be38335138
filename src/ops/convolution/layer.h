// What the layers of convolution and deconvolution have in common: groups, a window, its pads, a bias and an activation,
// under the same names in both records.
#pragma once
#include <algorithm>

#include "ops/convolution/kernels.h"
#include "ops/frame/layer.h"

namespace ops {
template <class Layer> ConvWindow window(const Layer& l) {
    return {l.kernel_h, l.kernel_w, l.stride_h, l.stride_w, l.dilation_h, l.dilation_w};
}

template <class Layer> bool is_sound(const Layer& l, const Planes& in, const Planes& out) {
    return l.group > 0 && in.channels % l.group == 0 && out.channels % l.group == 0 &&
           std::min({l.pad_top, l.pad_left, l.pad_bottom, l.pad_right}) >= 0 &&
           std::min({l.kernel_h, l.kernel_w, l.stride_h, l.stride_w, l.dilation_h, l.dilation_w}) > 0;
}

// A kernel's arguments for the first item, with all its channels.
template <class Args> Args plane_arguments(const Planes& in, const Planes& out) {
    Args args = {};
    args.src = in.data;
    args.in_c = in.channels, args.in_h = in.rows, args.in_w = in.columns;
    args.in_chan_stride = int32_t(in.plane);
    args.dst = out.data;
    args.out_c = out.channels, args.out_h = out.rows, args.out_w = out.columns;
    args.out_chan_stride = int32_t(out.plane);
    return args;
}

// The bias comes behind the weights, or alone when these are an input.
inline const float* bias_data(TarnNet* net, uint32_t layer, int channels) {
    return constant_data(net, layer, constant_count(net, layer) == 1 ? 0 : 1, channels);
}

template <class Layer, class Options> void describe_window(Layer& l, const Options& o, int outputs, bool has_bias) {
    l.pad_type = uint32_t(o.pad_mode);
    l.group = o.groups;
    l.num_output = outputs;
    l.kernel_h = o.kernel.h, l.kernel_w = o.kernel.w;
    l.stride_h = o.stride.h, l.stride_w = o.stride.w;
    l.dilation_h = o.dilation.h, l.dilation_w = o.dilation.w;
    l.pad_top = o.pad.top, l.pad_left = o.pad.left, l.pad_bottom = o.pad.bottom, l.pad_right = o.pad.right;
    l.bias_term = has_bias;
    l.activation = uint32_t(o.act);
}
}
