// Convolution: its layer, the rule for its output's size, and the run on the CPU, which picks a kernel for each layer.
#include <algorithm>

#include "ops/convolution/convolution.h"
#include "ops/convolution/convolution_layer.h"
#include "ops/convolution/layer.h"
#include "ops/frame/activation.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/run.h"
#include "ops/frame/scratch.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/frame/window.h"
#include "ops/operators.h"

namespace ops {
namespace {
int shape(TarnNet* net, uint32_t offset) {
    if (!offset) return tarn_ok;
    ConvolutionLayer& l = *at<ConvolutionLayer>(net, offset);
    if (input_count(net, offset) < 1 || input_count(net, offset) > 3 || output_count(net, offset) != 1 || l.pad_type > 3)
        return tarn_bad_argument;
    const TarnTensor& in = input(net, offset);
    const WindowAxis down = {in.dims[dim_h], l.kernel_h, l.stride_h, l.dilation_h},
                     across = {in.dims[dim_w], l.kernel_w, l.stride_w, l.dilation_w};
    settle_pads(l, down, across);
    if (!down.fits(down.in, l.pad_top, l.pad_bottom) || !across.fits(across.in, l.pad_left, l.pad_right))
        return tarn_bad_argument;
    return set_shape(output(net, offset), in.dims[dim_n], l.num_output, down.outputs(l.pad_top, l.pad_bottom),
                     across.outputs(l.pad_left, l.pad_right));
}

bool is_depthwise(const ConvolutionLayer& l, const ViewOf<float>& in, const ViewOf<float>& out) {
    return l.group == in.shape.c && l.group == out.shape.c;
}

// A kernel's arguments for the first group of the first item.
TarnConvKernelArgs arguments(const ConvolutionLayer& l, const ViewOf<float>& in, const ViewOf<float>& out) {
    const int groups = is_depthwise(l, in, out) ? 1 : l.group;
    auto args = plane_arguments<TarnConvKernelArgs>(in, out);
    args.in_c /= groups, args.out_c /= groups;
    args.pad_top = l.pad_top, args.pad_left = l.pad_left, args.pad_bottom = l.pad_bottom, args.pad_right = l.pad_right;
    args.border_mode = l.border_mode;
    args.border_value = l.pad_value;
    return args;
}

// The shape rule lets a stride hide that the window is larger than its padded input.
bool can_run(const ConvolutionLayer& l, const ViewOf<float>& in, const ViewOf<float>& out) {
    return is_sound(l, in, out) && l.border_mode <= BorderMode::replicate &&
           (l.kernel_h - 1) * int64_t{l.dilation_h} < in.shape.h + l.pad_top + l.pad_bottom &&
           (l.kernel_w - 1) * int64_t{l.dilation_w} < in.shape.w + l.pad_left + l.pad_right;
}

// Weights may come as a second input, whose planes then have gaps between them.
size_t dense_weights(TarnNet* net, uint32_t layer) {
    if (input_count(net, layer) != 2) return 0;
    const ViewOf<float> w = view(input(net, layer, 1));
    return w.step[dim_c] == w.samples() ? 0 : round_up(uint32_t(w.shape.n * w.samples() * 4), 16);
}

uint64_t scratch(TarnNet* net, uint32_t offset) {
    const ConvolutionLayer& l = *at<ConvolutionLayer>(net, offset);
    const ViewOf<float> in = view(input(net, offset)), out = view(output(net, offset));
    if (!can_run(l, in, out)) return 0;
    return dense_weights(net, offset) + conv_staging_bytes(arguments(l, in, out), window(l), is_depthwise(l, in, out));
}
}

using TarnConvDirectState = KernelState<10>;
static_assert(sizeof(TarnConvDirectState) == 40);
constexpr auto tarn_conv_direct_init = init_state<TarnConvDirectState, 0x6d>;
constexpr auto tarn_conv_direct_prepare = prepare_scratch<TarnConvDirectState>;

int tarn_conv_direct_run(TarnNet* net, uint32_t state_offset, uint32_t offset) {
    const ConvolutionLayer& l = *at<ConvolutionLayer>(net, offset);
    if (const int status = check_floats(net, offset)) return status;
    const ViewOf<float> in = view(input(net, offset)), out = view(output(net, offset));
    if (in.shape.n != out.shape.n || !can_run(l, in, out)) return tarn_bad_argument;

    const TarnConvDirectState& state = *at<TarnConvDirectState>(net, state_offset);
    const Scratch area(net, state.scratch, state.scratch_size, scratch(net, offset));
    if (!area.data) return tarn_no_room;
    const bool depthwise = is_depthwise(l, in, out);
    TarnConvKernelArgs args = arguments(l, in, out);
    args.staging = area.data + dense_weights(net, offset);
    const int64_t weights = int64_t{out.shape.c} * (in.shape.c / l.group) * l.kernel_h * l.kernel_w;
    args.weights = constant_data<float>(net, offset, 0, weights);
    if (input_count(net, offset) == 2) {
        const ViewOf<float> given = view(input(net, offset, 1));
        if (given.shape.c != 1) return tarn_unsupported;
        if (int64_t{given.shape.n} * given.samples() != weights) return tarn_bad_argument;
        args.weights = given.at(0, 0);
        if (given.step[dim_c] != given.samples()) {
            float* const dense = reinterpret_cast<float*>(area.data);
            for (int n = 0; n < given.shape.n; ++n) std::copy_n(given.at(n, 0), given.samples(), dense + n * given.samples());
            args.weights = dense;
        }
    } else if (input_count(net, offset) != 1) {
        return tarn_bad_argument;
    }
    if (l.bias_term) args.bias = bias_data(net, offset, out.shape.c);
    if (!args.weights || (l.bias_term && !args.bias)) return tarn_bad_argument;
    args.bias_flag = args.bias ? l.bias_term : 0;

    const ConvKernel* const kernel = find_conv_kernel(depthwise, window(l), in.shape.w, out.shape.w);
    const int groups = depthwise ? 1 : l.group;
    const TarnConvKernelArgs first = args;
    for (int n = 0; n < out.shape.n; ++n)
        for (int g = 0; g < groups; ++g) {
            args.src = in.at(n, g * args.in_c);
            args.dst = out.at(n, g * args.out_c);
            args.weights = first.weights + ptrdiff_t{g} * args.out_c * args.in_c * l.kernel_h * l.kernel_w;
            if (first.bias) args.bias = first.bias + g * args.out_c;
            if (kernel) kernel->run(&args);
            else if (const int status = tarn_conv_generic_fp32(&args, window(l), depthwise)) return status;
        }
    return activate(net, offset, out, l.activation);
}

const TarnOpTypeDescriptor op_desc_convolution = op_type<ConvolutionLayer, 2>(2, shape);
const TarnKernelRecord cpu_kernel_convolution_direct = {
    .record = {RecordKind::kernel, 0x6d, sizeof(TarnConvDirectState), tarn_conv_direct_init, tarn_kernel_noop},
    .prepare = tarn_conv_direct_prepare,
    .unprepare = unprepare_scratch<TarnConvDirectState>,
    .reshape = reshape_within_plan<TarnConvDirectState>,
    .run = tarn_conv_direct_run,
    .finish = nullptr,
    .host_reshape = nullptr,
    .scratch = scratch,
    .place_scratch = place_scratch<TarnConvDirectState>};
const Operator op_convolution = {
    "Convolution", &op_desc_convolution, {&cpu_kernel_convolution_direct, &cpu_kernel_convolution_direct},
    {&cl_kernel_convolution}, {&vk_kernel_convolution}};

static void describe(ConvolutionLayer& l, const ConvOptions& o, int outputs, bool has_bias) {
    describe_window(l, o, outputs, has_bias);
    l.pad_value = o.border_value;
    l.border_mode = o.border;
}

Tensor conv(NetBuilder& b, Tensor x, const ConvOptions& o, Floats weights, Floats bias) {
    const Constant kernels = window_weights(weights, b.shape(x), o);
    return b.add<ConvolutionLayer>(op_convolution, {{x}, window_constants(kernels, bias, o)},
                                   [&](ConvolutionLayer& l) { describe(l, o, kernels.shape.n, !bias.empty()); });
}

Tensor conv(NetBuilder& b, Tensor x, const ConvOptions& o, Tensor weights, Floats bias) {
    const int outputs = b.shape(weights).n / std::max(1, b.shape(x).c / std::max(1, o.groups));
    return b.add<ConvolutionLayer>(op_convolution, {{x, weights}, window_constants({Role::weights, {}, {}}, bias, o)},
                                   [&](ConvolutionLayer& l) { describe(l, o, outputs, !bias.empty()); });
}
}
