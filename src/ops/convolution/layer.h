// What the layers of convolution and deconvolution have in common: groups, a window, its pads, a bias and an
// activation, under the same names in both records.
#pragma once
#include <algorithm>

#include "common/check.h"
#include "ops/convolution/convolution.h"
#include "ops/convolution/kernels.h"
#include "ops/frame/weighted.h"

namespace ops {
template <class Layer> ConvWindow window(const Layer& l) {
    return {l.kernel_h, l.kernel_w, l.stride_h, l.stride_w, l.dilation_h, l.dilation_w};
}

template <class Layer> bool is_sound(const Layer& l, const TensorView& in, const TensorView& out) {
    return l.group > 0 && in.shape.c % l.group == 0 && out.shape.c % l.group == 0 &&
           std::min({l.pad_top, l.pad_left, l.pad_bottom, l.pad_right}) >= 0 &&
           std::min({l.kernel_h, l.kernel_w, l.stride_h, l.stride_w, l.dilation_h, l.dilation_w}) > 0;
}

// A kernel's arguments for the first item, with all its channels.
template <class Args, class T = float> Args plane_arguments(const TensorView& in, const TensorView& out) {
    Args args = {};
    args.src = static_cast<const T*>(in.data);
    args.in_c = in.shape.c, args.in_h = in.shape.h, args.in_w = in.shape.w;
    args.in_chan_stride = int32_t(in.step[dim_c]);
    args.dst = static_cast<T*>(out.data);
    args.out_c = out.shape.c, args.out_h = out.shape.h, args.out_w = out.shape.w;
    args.out_chan_stride = int32_t(out.step[dim_c]);
    return args;
}

// The bias comes behind the weights, or alone when these are an input.
template <class T = float> const T* bias_data(TarnNet* net, uint32_t layer, int channels) {
    const bool is_alone = input_count(net, layer) > 1 && constant_count(net, layer) == 1;
    return constant_data<T>(net, layer, is_alone ? 0 : 1, channels);
}

// The constants of a layer: weights (an empty place when they come as an input), bias, slopes.
template <class Options>
std::vector<Constant> window_constants(DataType data, Constant weights, Floats bias, const Options& o) {
    return weighted_constants(data, std::move(weights), bias, o.act, o.slopes);
}

template <class Options> Constant window_weights(Floats weights, const Shape& in, const Options& o) {
    const int inputs = in.c / std::max(1, o.groups), of_output = inputs * o.kernel.h * o.kernel.w;
    require(of_output > 0 && !weights.empty() && weights.size() % size_t(of_output) == 0, tarn_bad_argument);
    return {Role::weights, weights, {int32_t(weights.size()) / of_output, inputs, o.kernel.h, o.kernel.w}};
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
