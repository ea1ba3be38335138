// The main pass of convolution and deconvolution on OpenCL, whose kernels take the same arguments (layer.cl).
#pragma once
#include "ops/frame/opencl/padding.h"

namespace ops {
// "conv" and so on, with window, strides and dilations.
template <class Layer> std::string window_name(const char* kind, const Layer& p) {
    return kernel_name("%s_k%dx%d_s%dx%d_d%dx%d", kind, p.kernel_h, p.kernel_w, p.stride_h, p.stride_w, p.dilation_h,
                       p.dilation_w);
}

// Holds the channels against the groups, and the weights against both. A volume's window has several slices.
template <class Layer>
ClTensor checked_weights(const ClLayer& l, const Layer& p, const Shape& source, const Shape& out, int32_t slices = 1) {
    require(p.group > 0 && source.c % p.group == 0 && out.c % p.group == 0, tarn_bad_argument);
    return l.weights(0, out.c, source.c / p.group, int64_t{p.kernel_h} * p.kernel_w * slices);
}

// The slopes are the constant behind the bias.
inline void bind_window(const ClLayer& l, const ClPass& pass, const ClTensor& source, const ClTensor& out,
                        const ClTensor& weights, int32_t groups, const ClActivation& activation, size_t bias_at = 1) {
    require(source.d == 1 && out.d == 1, tarn_unsupported);
    require(source.n == out.n, tarn_bad_argument);
    const ClTensor bias = l.vector(bias_at, out.c), slopes = l.slopes(bias_at + 1, out.c, activation.code);
    const Int16 sizes = {source.w, source.h, source.c, source.pitch, source.plane,
                         out.w, out.h, out.c, out.pitch, out.plane,
                         weights.pitch, weights.plane, bias.plane, slopes.plane, groups, int32_t(activation.code)};
    pass.bind(out, {source, out, weights, bias, slopes, +activation.bound, sizes});
}

// Weights, bias and slopes are always there.
template <class Layer> ClActivation store_window_constants(Finishing& f, const Layer& p) {
    require(input_count(f.net, f.layer) == 1, tarn_unsupported);
    store_vector(f, 1, p.bias_term);
    store_vector(f, 2, Act(p.activation) == Act::prelu);
    return ClActivation::of(p.activation);
}
}
