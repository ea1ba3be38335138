#include "ops/convolution/deconvolution.h"

#include <algorithm>
#include <numeric>

#include "ops/convolution/convolution.h"
#include "ops/convolution/deconvolution_layer.h"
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
// The outputs first, first + stride, … along an axis, and the part of the window that they see: entries from `tap` on,
// every `step`-th.
struct Phase {
    Axis axis;
    int first, tap, step;
};

Phase phase(int first, int in, int out, int window, int stride, int dilation, int crop) {
    const int place = first + crop, common = std::gcd(stride, dilation);
    int tap = 0;
    while (tap < window && (place - tap * dilation) % stride != 0) ++tap;
    const int step = stride / common, taps = tap < window ? (window - 1 - tap) / step + 1 : 0;
    const int outputs = (out - first + stride - 1) / stride, origin = (place - tap * dilation) / stride;
    return {{in, outputs, taps, 1, -dilation / common, origin}, first, tap, step};
}

template <class Visit> void each_phase(const TarnDeconvKernelArgs& a, const ConvWindow& w, Visit&& visit) {
    for (int y = 0; y < std::min(w.stride_h, a.out_h); ++y)
        for (int x = 0; x < std::min(w.stride_w, a.out_w); ++x)
            visit(phase(y, a.in_h, a.out_h, w.kernel_h, w.stride_h, w.dilation_h, a.crop_top),
                  phase(x, a.in_w, a.out_w, w.kernel_w, w.stride_w, w.dilation_w, a.crop_left));
}

Convolution<float> convolution(const TarnDeconvKernelArgs& a, const ConvWindow& w, const Phase& down, const Phase& across,
                               const float* weights) {
    return {.in = a.src,
            .in_channels = a.in_c,
            .in_plane = a.in_chan_stride,
            .out = a.dst + ptrdiff_t{down.first} * a.out_w + across.first,
            .out_channels = a.out_c,
            .out_plane = a.out_chan_stride,
            .out_row = ptrdiff_t{w.stride_h} * a.out_w,
            .out_step = w.stride_w,
            .weights = weights,
            .bias = a.bias_flag == 1 ? a.bias : nullptr,
            .rows = down.axis,
            .columns = across.axis};
}

size_t weight_bytes(const TarnDeconvKernelArgs& a, const Phase& down, const Phase& across) {
    const size_t count = size_t(a.out_c) * size_t(a.in_c) * size_t(down.axis.taps) * size_t(across.axis.taps);
    return (count * sizeof(float) + 15) / 16 * 16;
}

void run(const TarnDeconvKernelArgs* args, const ConvWindow& w) {
    const TarnDeconvKernelArgs& a = *args;
    const ptrdiff_t channel = a.weight_channel ? a.weight_channel : w.kernel_h * w.kernel_w;
    const ptrdiff_t row = a.weight_row ? a.weight_row : a.in_c * channel;
    each_phase(a, w, [&](const Phase& down, const Phase& across) {
        float* const weights = static_cast<float*>(a.scratch);
        float* to = weights;
        for (int o = 0; o < a.out_c; ++o)
            for (int i = 0; i < a.in_c; ++i)
                for (int y = 0; y < down.axis.taps; ++y)
                    for (int x = 0; x < across.axis.taps; ++x)
                        *to++ = a.weights[o * row + i * channel + (down.tap + y * down.step) * w.kernel_w + across.tap +
                                          x * across.step];
        convolve(convolution(a, w, down, across, weights),
                 reinterpret_cast<std::byte*>(weights) + weight_bytes(a, down, across));
    });
}

constexpr ConvWindow square(int kernel, int stride) { return {kernel, kernel, stride, stride, 1, 1}; }
}

// For a phase with as many outputs and taps as any can have, wherever the crop begins.
size_t deconv_scratch_bytes(const TarnDeconvKernelArgs& a, const ConvWindow& w) {
    const auto largest = [](int in, int out, int window, int stride, int dilation) {
        return phase(0, in, out, window, stride, dilation, 0);
    };
    const Phase down = largest(a.in_h, a.out_h, w.kernel_h, w.stride_h, w.dilation_h),
                across = largest(a.in_w, a.out_w, w.kernel_w, w.stride_w, w.dilation_w);
    return weight_bytes(a, down, across) + staging_bytes(convolution(a, w, down, across, nullptr));
}

void deconv_k2s2_f32(const TarnDeconvKernelArgs* args) { run(args, square(2, 2)); }
void deconv_k3s1_f32(const TarnDeconvKernelArgs* args) { run(args, square(3, 1)); }
void deconv_k3s2_f32(const TarnDeconvKernelArgs* args) { run(args, square(3, 2)); }
void deconv_k4s1_f32(const TarnDeconvKernelArgs* args) { run(args, square(4, 1)); }
void deconv_k4s2_f32(const TarnDeconvKernelArgs* args) { run(args, square(4, 2)); }
void deconv_k4s4_f32(const TarnDeconvKernelArgs* args) { run(args, square(4, 4)); }
void deconv_k8s8_f32(const TarnDeconvKernelArgs* args) { run(args, square(8, 8)); }

namespace {
struct DeconvKernel {
    ConvWindow window;
    void (*run)(const TarnDeconvKernelArgs*);
};
constexpr DeconvKernel kernels[] = {
    {square(2, 2), deconv_k2s2_f32}, {square(3, 1), deconv_k3s1_f32}, {square(3, 2), deconv_k3s2_f32},
    {square(4, 1), deconv_k4s1_f32}, {square(4, 2), deconv_k4s2_f32}, {square(4, 4), deconv_k4s4_f32},
    {square(8, 8), deconv_k8s8_f32},
};

// Calls run(group's arguments) for each group of an item.
template <class Run> void each_group(const TarnDeconvKernelArgs& item, int groups, const ConvWindow& w, Run&& run) {
    TarnDeconvKernelArgs a = item;
    a.in_c /= groups, a.out_c /= groups;
    for (int g = 0; g < groups; ++g) {
        run(a);
        a.src += ptrdiff_t{a.in_c} * a.in_chan_stride;
        a.dst += ptrdiff_t{a.out_c} * a.out_chan_stride;
        a.weights += ptrdiff_t{a.in_c} * a.out_c * (a.weight_row ? a.weight_row : w.kernel_h * w.kernel_w);
        if (a.bias) a.bias += a.out_c;
    }
}
}

int deconv_generic_f32(const TarnDeconvKernelArgs* args, const ConvWindow& w, int groups) {
    if (groups < 1 || args->in_c % groups != 0 || args->out_c % groups != 0) return tarn_bad_argument;
    TarnDeconvKernelArgs item = *args;
    if (!item.scratch) item.scratch = tarn_aligned_malloc(deconv_scratch_bytes(item, w));
    if (!item.scratch) return tarn_no_room;
    each_group(item, groups, w, [&](const TarnDeconvKernelArgs& a) { run(&a, w); });
    if (!args->scratch) tarn_aligned_free(item.scratch);
    return tarn_ok;
}

namespace {
#pragma pack(push, 1)
struct TarnDeconvState {
    Word tag;
    uint32_t scratch;
    uint32_t reserved[9];             // areas of other data types
    uint32_t scratch_size;
};
#pragma pack(pop)
static_assert(sizeof(TarnDeconvState) == 48);

int shape(TarnNet* net, uint32_t offset) {
    if (!offset) return tarn_ok;
    DeconvolutionLayer& l = *at<DeconvolutionLayer>(net, offset);
    if (input_count(net, offset) < 1 || input_count(net, offset) > 2 || output_count(net, offset) != 1 || l.pad_type > 3)
        return tarn_bad_argument;
    const TarnTensor& in = input(net, offset);
    const WindowAxis down = {in.dims[dim_h], l.kernel_h, l.stride_h, l.dilation_h},
                     across = {in.dims[dim_w], l.kernel_w, l.stride_w, l.dilation_w};
    settle_pads(l, down, across);
    const auto whole = [](const WindowAxis& a) { return (a.in - 1) * a.stride + a.reach(); };
    if (!down.fits(whole(down), l.pad_top, l.pad_bottom) || !across.fits(whole(across), l.pad_left, l.pad_right))
        return tarn_bad_argument;
    return set_shape(output(net, offset), in.dims[dim_n], l.num_output,
                     whole(down) - l.pad_top - l.pad_bottom + l.out_pad_top + l.out_pad_bottom,
                     whole(across) - l.pad_left - l.pad_right + l.out_pad_left + l.out_pad_right);
}

// For the first item, with all groups.
TarnDeconvKernelArgs arguments(const DeconvolutionLayer& l, const ViewOf<float>& in, const ViewOf<float>& out) {
    auto args = plane_arguments<TarnDeconvKernelArgs>(in, out);
    args.crop_top = l.pad_top, args.crop_left = l.pad_left;
    return args;
}

uint64_t scratch(TarnNet* net, uint32_t offset) {
    const DeconvolutionLayer& l = *at<DeconvolutionLayer>(net, offset);
    const ViewOf<float> in = view(input(net, offset)), out = view(output(net, offset));
    if (!is_sound(l, in, out)) return 0;
    TarnDeconvKernelArgs group = arguments(l, in, out);
    group.in_c /= l.group, group.out_c /= l.group;
    return deconv_scratch_bytes(group, window(l));
}
}

constexpr auto cpu_deconv_init = init_state<TarnDeconvState, 0x84>;
constexpr auto cpu_deconv_prepare = prepare_scratch<TarnDeconvState>;
constexpr auto cpu_deconv_reshape = reshape_within_plan<TarnDeconvState>;

int cpu_deconv_run(TarnNet* net, uint32_t state_offset, uint32_t offset) {
    const DeconvolutionLayer& l = *at<DeconvolutionLayer>(net, offset);
    if (const int status = check_floats(net, offset)) return status;
    const ViewOf<float> in = view(input(net, offset)), out = view(output(net, offset));
    if (in.shape.n != out.shape.n || !is_sound(l, in, out)) return tarn_bad_argument;

    TarnDeconvKernelArgs item = arguments(l, in, out);
    const int taps = l.kernel_h * l.kernel_w, inputs = in.shape.c / l.group, outputs = out.shape.c / l.group;
    const int64_t weights = int64_t{out.shape.c} * inputs * taps;
    if (input_count(net, offset) == 2) {          // weights of the net's own: group, input, output, and planes with gaps
        const ViewOf<float> given = view(input(net, offset, 1));
        if (int64_t{given.shape.n} * given.shape.c * given.samples() != weights || given.samples() != taps)
            return tarn_bad_argument;
        item.weights = given.at(0, 0);
        item.weight_row = int32_t(given.step[dim_c]);
        item.weight_channel = int32_t(given.step[dim_c]) * outputs;
    } else {
        item.weights = constant_data<float>(net, offset, 0, weights);
    }
    if (!item.weights) return tarn_bad_argument;
    if (l.bias_term) {
        item.bias = bias_data(net, offset, out.shape.c);
        if (!item.bias) return tarn_bad_argument;
        item.bias_flag = 1;
    }
    const TarnDeconvState& state = *at<TarnDeconvState>(net, state_offset);
    const Scratch area(net, state.scratch, state.scratch_size, scratch(net, offset));
    if (!area.data) return tarn_no_room;
    item.scratch = area.data;

    const auto kernel = std::find_if(std::begin(kernels), std::end(kernels),
                                     [&](const DeconvKernel& k) { return k.window == window(l); });
    for (int n = 0; n < out.shape.n; ++n) {
        item.src = in.at(n, 0);
        item.dst = out.at(n, 0);
        if (kernel != std::end(kernels))
            each_group(item, l.group, window(l), [&](const TarnDeconvKernelArgs& a) { kernel->run(&a); });
        else if (const int status = deconv_generic_f32(&item, window(l), l.group)) return status;
    }
    return activate(net, offset, out, l.activation);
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
const Operator op_deconvolution = {
    "Deconvolution", &op_desc_deconvolution, {&cpu_kernel_deconvolution, &cpu_kernel_deconvolution},
    {&cl_kernel_deconvolution}, {&vk_kernel_deconvolution}};

static void describe(DeconvolutionLayer& l, const DeconvOptions& o, int outputs, bool has_bias) {
    describe_window(l, o, outputs, has_bias);
    l.out_pad_top = uint8_t(o.out_pad.top), l.out_pad_left = uint8_t(o.out_pad.left);
    l.out_pad_bottom = uint8_t(o.out_pad.bottom), l.out_pad_right = uint8_t(o.out_pad.right);
}

Tensor deconv(NetBuilder& b, Tensor x, const DeconvOptions& o, Floats weights, Floats bias) {
    const Constant kernels = window_weights(weights, b.shape(x), o);
    return b.add<DeconvolutionLayer>(op_deconvolution, {{x}, window_constants(kernels, bias, o)},
                                     [&](DeconvolutionLayer& l) { describe(l, o, kernels.shape.n, !bias.empty()); });
}

Tensor deconv(NetBuilder& b, Tensor x, const DeconvOptions& o, Tensor weights, Floats bias) {
    const int outputs = b.shape(weights).c * o.groups;            // its planes: input channel, output channel of the group
    return b.add<DeconvolutionLayer>(op_deconvolution, {{x, weights}, window_constants({Role::weights, {}, {}}, bias, o)},
                                     [&](DeconvolutionLayer& l) { describe(l, o, outputs, !bias.empty()); });
}
}
