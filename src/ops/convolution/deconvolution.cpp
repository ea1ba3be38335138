// Deconvolution: the rule for its output's size, its record on the CPU, and its description to the builder.
#include "ops/convolution/deconvolution.h"

#include "ops/convolution/conv_finish.h"
#include "ops/convolution/cpu_layer.h"
#include "ops/convolution/deconvolution_layer.h"
#include "ops/frame/activation.h"
#include "ops/frame/copy.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/run.h"
#include "ops/frame/scratch.h"
#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/frame/window.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct TarnDeconvState {
    Word tag;
    uint32_t scratch;
    uint32_t reserved[9];             // areas of other data types
    uint32_t scratch_size;
};
#pragma pack(pop)
// Twelve words of 4 bytes. A new field has to take its room from `reserved`, or this fails.
static_assert(sizeof(TarnDeconvState) == 48);

int shape(TarnNet* net, uint32_t offset) {
    if (!offset) return tarn_ok;
    DeconvolutionLayer& l = *at<DeconvolutionLayer>(net, offset);
    if (input_count(net, offset) < 1 || input_count(net, offset) > 2 || output_count(net, offset) != 1 ||
        l.pad_type > 3)
        return tarn_bad_argument;
    const TarnTensor& in = input(net, offset);
    const WindowAxis down = {in.dims[dim_h], l.kernel_h, l.stride_h, l.dilation_h},
                     across = {in.dims[dim_w], l.kernel_w, l.stride_w, l.dilation_w};
    settle_pads(l, down, across);
    // The uncropped size: 4 samples at stride 2 with a reach of 3 give 3 * 2 + 3 = 9. Pads of 1
    // and 1 and one extra row then make the output 9 - 2 + 1 = 8.
    const auto whole = [](const WindowAxis& a) { return (a.in - 1) * a.stride + a.reach(); };
    if (!down.fits(whole(down), l.pad_top, l.pad_bottom) || !across.fits(whole(across), l.pad_left, l.pad_right))
        return tarn_bad_argument;
    // Extra rows and columns only enlarge the output. The kernels start at the leading pad
    // whichever side the extra is named for, so it appears at the end.
    return set_shape(output(net, offset), in.dims[dim_n], l.num_output,
                     whole(down) - l.pad_top - l.pad_bottom + l.out_pad_top + l.out_pad_bottom,
                     whole(across) - l.pad_left - l.pad_right + l.out_pad_left + l.out_pad_right);
}

// For the first item, with all groups.
template <class T>
DeconvKernelArgs<T> arguments(const DeconvolutionLayer& l, const TensorView& in, const TensorView& out) {
    auto args = plane_arguments<DeconvKernelArgs<T>, T>(in, out);
    args.in_row_pitch = int32_t(in.step[dim_h]), args.out_row_pitch = int32_t(out.step[dim_h]);
    // The crop at the end isn't passed on: the output's own height and width imply it.
    args.crop_top = l.pad_top, args.crop_left = l.pad_left;
    return args;
}

int64_t weight_count(const DeconvolutionLayer& l, const TensorView& in, const TensorView& out) {
    // Divides by the group count, so both callers test is_sound first. With 8 outputs, 6 inputs, 2
    // groups and a 3 by 3 window it is 8 * 3 * 9 = 216.
    return times(times(out.shape.c, in.shape.c / l.group), times(l.kernel_h, l.kernel_w));
}

// Bytes know no weights but constant ones.
template <class T> bool takes_second_input(TarnNet* net, uint32_t offset) {
    return !is_byte<T> && input_count(net, offset) == 2;
}

// A second input has gaps between its rows or planes: its copy comes first.
template <class T> uint64_t dense_weights_bytes(TarnNet* net, uint32_t offset, int64_t weights) {
    // Rounded up to 16 bytes, because the kernels' own scratch starts right behind: 27 halves take
    // 54 bytes and reserve 64.
    return takes_second_input<T>(net, offset) ? uint64_t(aligned(times(weights, sizeof(T)), 16)) : 0;
}

uint64_t scratch(TarnNet* net, uint32_t offset) {
    const DeconvolutionLayer& l = *at<DeconvolutionLayer>(net, offset);
    const TensorView in = view(input(net, offset)), out = view(output(net, offset));
    // A layer that isn't sound asks for nothing here; run refuses it with its own check.
    if (!is_sound(l, in, out)) return 0;
    return with_conv_type(in.type, [&]<class T> {
        // First the dense copy of the weights, then the kernels' area. run splits its scratch in
        // the same way.
        return dense_weights_bytes<T>(net, offset, weight_count(l, in, out)) +
               deconvolve_scratch_bytes(arguments<T>(l, in, out), window(l), l.group);
    });
}

// Weights of the net's own lie by group, input and output.
template <class T> bool take_weights(const TensorView& given, const DeconvolutionLayer& l, int64_t weights, void* room,
                                     DeconvKernelArgs<T>& item) {
    // Only the total is compared, so the second input may divide its dimensions differently as
    // long as its elements are in the expected order.
    if (int64_t{given.shape.n} * given.shape.c * given.samples() != weights) return false;
    TensorView dense = given.dense();
    dense.data = room;
    copy(given, dense);
    item.weights = static_cast<const T*>(room);
    // Here the outputs lie next to each other and the inputs further apart, the reverse of the
    // default. With a 3 by 3 window and 4 outputs in a group, the next output is 9 elements on and
    // the next input 36.
    item.weight_row = l.kernel_h * l.kernel_w;
    item.weight_channel = item.weight_row * (item.out_c / l.group);
    return true;
}

template <class T>
int run(TarnNet* net, const TarnDeconvState& state, uint32_t offset, const ViewOf<T>& in, const ViewOf<T>& out) {
    const DeconvolutionLayer& l = *at<DeconvolutionLayer>(net, offset);
    if (std::is_same_v<T, Half> && !is_outline(in.data) && !has_half_arithmetic()) return tarn_unsupported;
    if (in.shape.n != out.shape.n || !is_sound(l, in, out) || input_count(net, offset) > 2) return tarn_bad_argument;
    // Asks for the same number of bytes that the record's `scratch` reports, so both follow one
    // formula.
    const Scratch area(net, state.scratch, state.scratch_size, scratch(net, offset));
    if (!area.data) return tarn_no_room;

    DeconvKernelArgs<T> item = arguments<T>(l, in, out);
    const int64_t weights = weight_count(l, in, out);
    item.scratch = area.data + dense_weights_bytes<T>(net, offset, weights);
    // Either way the weights are ready before the loop over the items, which all share them.
    if (!takes_second_input<T>(net, offset)) item.weights = weight_data<T>(net, offset, weights);
    else if (!take_weights(view(input(net, offset, 1)), l, weights, area.data, item)) return tarn_bad_argument;
    if (l.bias_term) item.bias = bias_data<BiasOf<T>>(net, offset, out.shape.c), item.bias_flag = 1;
    if (!item.weights || (l.bias_term && !item.bias)) return tarn_bad_argument;
    if constexpr (is_byte<T>) {
        // The shift comes from the layer's parameters, so its range is checked here before a
        // kernel uses it.
        if (!is_right_shift(l.shift)) return tarn_bad_argument;
        item.multiplier = l.multiplier, item.shift = l.shift;
        item.weight_zero_point = uint8_t(constant(net, offset, 0)->zero_point);
        item.in_zero_point = uint8_t(in.zero_point), item.out_zero_point = uint8_t(out.zero_point);
    }

    // Only source and destination change between items. A failure ends the loop and leaves the
    // items before it written.
    for (int n = 0; n < out.items(); ++n) {
        item.src = in.at(n, 0);
        item.dst = out.at(n, 0);
        if (const int status = deconvolve(item, window(l), l.group)) return status;
    }
    // Bytes get no activation of their own; finish_bytes demands that the output's range already
    // implies it.
    return is_byte<T> ? tarn_ok : activate(net, offset, out, l.activation);
}

// Of bytes: the step from sums to outputs.
void finish_bytes(Finishing& f) {
    if (f.in().type != DataType::u8) return;
    DeconvolutionLayer& l = f.parameters<DeconvolutionLayer>();
    // Multiplier and shift are set for every backend; the demands further down are the CPU's
    // alone.
    const SumScaling scaling = sum_scaling(f);
    l.multiplier = scaling.multiplier, l.shift = scaling.shift;
    if (f.backend != Backend::cpu) return;
    // The CPU's run takes weights of bytes from the constants and would ignore a second input.
    require(input_count(f.net, f.layer) == 1, tarn_unsupported);
    require_implied_activation(Act(l.activation), f.out());
}
}

constexpr auto cpu_deconv_init = init_state<TarnDeconvState, 0x84>;
// Prepares scratch and nothing else: the weights are gathered by phase anew in each run.
constexpr auto cpu_deconv_prepare = prepare_scratch<TarnDeconvState>;
constexpr auto cpu_deconv_reshape = reshape_within_plan;

int cpu_deconv_run(TarnNet* net, uint32_t state, uint32_t layer) {
    // The count is tested first, so that the type of an absent input isn't read.
    const bool bytes = input_count(net, layer) && input(net, layer).type == DataType::u8;
    return run_as<float, Half, uint8_t>(
        net, layer, {.mixed_inputs = bytes}, [&]<class T>(const TensorView& in, const TensorView& out) {
            return run<T>(net, *at<TarnDeconvState>(net, state), layer, in, out);
        });
}

const TarnOpTypeDescriptor op_desc_deconvolution = op_type<DeconvolutionLayer, 0x3d>(21, shape);
const TarnKernelRecord cpu_kernel_deconvolution = {
    .record = {RecordKind::kernel, 0x84, sizeof(TarnDeconvState), cpu_deconv_init, tarn_kernel_noop},
    .prepare = cpu_deconv_prepare,
    .unprepare = unprepare_scratch<TarnDeconvState>,
    .reshape = cpu_deconv_reshape,
    .run = cpu_deconv_run,
    .finish = nullptr,
    .host_reshape = nullptr,
    .scratch = scratch,
    .place_scratch = place_scratch<TarnDeconvState>};
// The CPU's record stands in both places because its run chooses by data type itself.
const Operator op_deconvolution = {
    "Deconvolution", &op_desc_deconvolution, {&cpu_kernel_deconvolution, &cpu_kernel_deconvolution},
    {&cl_kernel_deconvolution}, {&vk_kernel_deconvolution, &vk_kernel_deconvolution_quant}};

static void describe(DeconvolutionLayer& l, const DeconvOptions& o, int outputs, bool has_bias) {
    describe_window(l, o, outputs, has_bias);
    // Each is stored in 8 bits, so an option must lie between 0 and 255 to arrive unchanged.
    l.out_pad_top = uint8_t(o.out_pad.top), l.out_pad_left = uint8_t(o.out_pad.left);
    l.out_pad_bottom = uint8_t(o.out_pad.bottom), l.out_pad_right = uint8_t(o.out_pad.right);
}

Tensor deconv(NetBuilder& b, Tensor x, const DeconvOptions& o, Floats weights, Floats bias) {
    // Its first dimension is the number of outputs, which describe needs below. The lambda
    // captures `kernels` by reference, so add has to call it before this function returns.
    const Constant kernels = window_weights(weights, b.shape(x), o);
    LayerDescription layer = {{x}, window_constants(b.record(x).type, kernels, bias, o)};
    layer.finish = finish_bytes;
    return b.add<DeconvolutionLayer>(op_deconvolution, std::move(layer),
                                     [&](DeconvolutionLayer& l) { describe(l, o, kernels.shape.n, !bias.empty()); });
}

Tensor deconv(NetBuilder& b, Tensor x, const DeconvOptions& o, Tensor weights, Floats bias) {
    // With 2 groups and planes for 4 outputs each, the layer has 8 outputs.
    const int outputs = b.shape(weights).c * o.groups;      // its planes: input channel, output channel of the group
    // An empty constant stands in the weights' place, since they arrive as the second input. For
    // bytes on the CPU, finish_bytes then turns the layer down.
    LayerDescription layer = {{x, weights}, window_constants(b.record(x).type, {Role::weights, {}, {}}, bias, o)};
    layer.finish = finish_bytes;
    return b.add<DeconvolutionLayer>(op_deconvolution, std::move(layer),
                                     [&](DeconvolutionLayer& l) { describe(l, o, outputs, !bias.empty()); });
}
}
