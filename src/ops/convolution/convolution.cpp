// Convolution: the rule for its output's size, its kernels on each back end, and its description to the builder.
#include <algorithm>

#include "ops/convolution/conv_finish.h"
#include "ops/convolution/cpu_layer.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/frame/window.h"
#include "ops/operators.h"

namespace ops {
namespace {
int shape(TarnNet* net, uint32_t offset) {
    if (!offset) return tarn_ok;
    ConvolutionLayer& l = *at<ConvolutionLayer>(net, offset);
    const uint32_t inputs = input_count(net, offset);
    if (inputs < 1 || inputs > 3 || output_count(net, offset) != 1 || l.pad_type > 3) return tarn_bad_argument;
    const TarnTensor& in = input(net, offset);
    const WindowAxis down = {in.dims[dim_h], l.kernel_h, l.stride_h, l.dilation_h},
                     across = {in.dims[dim_w], l.kernel_w, l.stride_w, l.dilation_w};
    // Has to come before the checks and the output's size, which read the pads that it settles.
    settle_pads(l, down, across);
    if (!down.fits(down.in, l.pad_top, l.pad_bottom) || !across.fits(across.in, l.pad_left, l.pad_right))
        return tarn_bad_argument;
    // With 7 rows, a window of 3, a stride of 2 and pads of 1 and 1, this gives (7 + 2 - 3) / 2 +
    // 1 = 4 rows.
    return set_shape(output(net, offset), in.dims[dim_n], l.num_output, down.outputs(l.pad_top, l.pad_bottom),
                     across.outputs(l.pad_left, l.pad_right));
}
}

const TarnOpTypeDescriptor op_desc_convolution = op_type<ConvolutionLayer, 2>(2, shape);
// Real and quantised layers share the direct record on the CPU; the finishing hook falls back to
// it when no packed path is chosen.
const Operator op_convolution = {
    "Convolution", &op_desc_convolution,
    {.real = &cpu_kernel_convolution_direct, .quantised = &cpu_kernel_convolution_direct,
     .packed = &cpu_kernel_convolution_packed, .takes_packed = takes_packed_record},
    {&cl_kernel_convolution, &cl_kernel_convolution_winograd, &cl_kernel_convolution_oihw},
    {&vk_kernel_convolution, &vk_kernel_convolution_quant}};

// Shared by both overloads of `conv`. The border value is still a real number here; for quantised
// inputs the finishing hook turns it into what the input stores.
static void describe(ConvolutionLayer& l, const ConvOptions& o, int outputs, bool has_bias) {
    describe_window(l, o, outputs, has_bias);
    l.pad_value = o.border_value;
    l.border_mode = o.border;
}

Tensor conv(NetBuilder& b, Tensor x, const ConvOptions& o, Floats weights, Floats bias) {
    const Constant kernels = window_weights(weights, b.shape(x), o);
    LayerDescription layer = {{x}, window_constants(b.record(x).type, kernels, bias, o)};
    layer.finish = conv_finish(o, weights, bias);
    if (o.winograd_on_opencl) layer.kernel = &cl_kernel_convolution_winograd;
    // The lambda refers to locals, so it has to be called before this function returns.
    return b.add<ConvolutionLayer>(op_convolution, std::move(layer),
                                   [&](ConvolutionLayer& l) { describe(l, o, kernels.shape.n, !bias.empty()); });
}

Tensor conv(NetBuilder& b, Tensor x, const ConvOptions& o, Tensor weights, Floats bias) {
    // The weights' n counts a plane for each pair of an output and an input of its group: 32
    // channels in 4 groups make 8 inputs, so 128 planes are 16 outputs. The lower bounds of 1 keep
    // both divisions from meeting a 0.
    const int outputs = b.shape(weights).n / std::max(1, b.shape(x).c / std::max(1, o.groups));
    // An empty constant fills the place of the weights, as their numbers come from the second
    // input.
    LayerDescription layer = {{x, weights}, window_constants(b.record(x).type, {Role::weights, {}, {}}, bias, o)};
    layer.finish = conv_finish(o, {}, bias);
    layer.kernel = &cl_kernel_convolution_oihw;
    return b.add<ConvolutionLayer>(op_convolution, std::move(layer),
                                   [&](ConvolutionLayer& l) { describe(l, o, outputs, !bias.empty()); });
}
}
