// Scale: x · scale + bias, with one pair for each channel or one for each element.
#include <algorithm>

#include "ops/elements/elements.h"
#include "ops/frame/activation.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct ScaleLayer {
    TarnLayer head;
    uint32_t reserved = 0;
    int32_t multiplier = 0, shift = 0;        // 8-bit data
    uint32_t activation = 0;
    uint32_t reserved2[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(ScaleLayer) == 80 && offsetof(ScaleLayer, activation) == 44);

int run(TarnNet* net, uint32_t, uint32_t offset) {
    const ScaleLayer& l = *at<ScaleLayer>(net, offset);
    if (const int status = check_floats(net, offset)) return status;
    const ViewOf<float> in = view(input(net, offset)), out = view(output(net, offset));
    const TarnTensor* const scale = constant(net, offset, 0);
    if (!scale || (scale->layout != TarnLayout::plain && scale->layout != TarnLayout::nchw)) return tarn_bad_argument;

    const bool by_channel = scale->layout == TarnLayout::plain;
    const int64_t count = by_channel ? in.shape.c : int64_t{in.shape.n} * in.shape.c * in.samples();
    const bool has_bias = constant_count(net, offset) > (Act(l.activation) == Act::prelu ? 2u : 1u);
    const float* const factor = constant_data<float>(net, offset, 0, count);
    const float* const bias = has_bias ? constant_data<float>(net, offset, 1, count) : nullptr;
    if (!factor || (has_bias && !bias)) return tarn_bad_argument;

    for (int n = 0; n < out.shape.n; ++n)
        for (int c = 0; c < out.shape.c; ++c) {
            const float* const from = in.at(n, c);
            float* const to = out.at(n, c);
            const ptrdiff_t place = by_channel ? c : (ptrdiff_t{n} * in.shape.c + c) * in.samples();
            const int step = by_channel ? 0 : 1;
            for (int i = 0; i < in.samples(); ++i)
                to[i] = __builtin_fmaf(from[i], factor[place + i * step], bias ? bias[place + i * step] : 0);
        }
    return activate(net, offset, out, l.activation);
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const uint32_t activation = layer.parameters<ScaleLayer>().activation;
    const VulkanTensor in = layer.in(), out = layer.out();
    require(in.shape() == out.shape() && layer.constants() > 0, tarn_bad_argument);
    const bool for_each_element = constant(layer.net, layer.layer, 0)->layout == TarnLayout::nchw;
    const bool has_bias = layer.constants() > (Act(activation) == Act::prelu ? 2u : 1u);
    const auto operand = [&](uint32_t i) { return for_each_element ? layer.tensor(i, in.shape()) : layer.vector(i, in.c); };
    const VulkanWords extents = {in.w, in.h, in.blocks(), in.plane()};
    layer.pass(state, {.shader = "scale",
                       .constants = activation,
                       .bindings = {in.read(), out.written(), operand(0).constant(),
                                    (has_bias ? operand(1) : layer.nothing()).constant(),
                                    layer.slopes(activation, out.c).constant()},
                       .words = {extents, extents, in.n, in.d, for_each_element, has_bias},
                       .global = out.texels(),
                       .local = TarnVkSize{32, 32, groups_of(8, out.c)}});
}

void adapt_to_vulkan(Finishing& f) {
    const size_t slopes = Act(f.parameters<ScaleLayer>().activation) == Act::prelu;
    if (f.constants.size() - slopes == 1) add_zero_bias(f, f.constants[0].shape, f.constants[0].layout);
}

#pragma pack(push, 1)
struct ClScaleState : ClOneKernel {
    ClActivation activation;
    uint32_t like_output;             // 1: factors and addends lie like the output; else there is one for each channel
    int32_t shapes[2][dimensions];    // of both, as N, C, D, H, W; 0: the output's
    uint8_t reserved[76];
};
#pragma pack(pop)
static_assert(sizeof(ClScaleState) == 204);

// The factors or the addends.
ClTensor operand(const ClLayer& l, size_t i, const ClTensor& out) {
    ClScaleState& state = l.state<ClScaleState>();
    Shape shape;
    for (int k = 0; k < dimensions; ++k) {
        if (!state.shapes[i][k] && l.step == ClLayer::Step::bind) state.shapes[i][k] = out[volume_axes[k]];
        shape[volume_axes[k]] = state.shapes[i][k];
    }
    if (state.like_output != 1) return l.vector(i, out.c);
    const ClTensor values = l.stored_tensor(i);
    require(values.shape() == shape && values.pitch == out.pitch && values.plane == out.plane, tarn_bad_argument);
    for (const int axis : volume_axes) require(shape[axis] == 1 || shape[axis] == out[axis], tarn_bad_argument);
    return values;
}

void on_opencl(ClLayer& l) {
    ClScaleState& state = l.state<ClScaleState>();
    if (const ClPass pass = l.pass(state.kernel, "scale")) {
        const ClTensor in = l.in(), out = l.out_like(in), factors = operand(l, 0, out), addends = operand(l, 1, out);
        const ClTensor slopes = l.slopes(2, out.c, state.activation.code);
        const auto& [first, second] = state.shapes;
        pass.bind(out, {in, out, factors, addends, slopes, +state.activation.bound,
                        Int16{in.pitch, in.plane, out.d, out.c, out.pitch, out.plane, factors.pitch, factors.plane,
                              addends.pitch, addends.plane, slopes.pitch, slopes.plane, int32_t(state.activation.code),
                              state.like_output == 1, first[0], first[1]},
                        Int8{first[2], first[3], first[4], second[0], second[1], second[2], second[3], second[4]}});
    }
    l.convert_constants();
}

void describe_for_opencl(Finishing& f) {
    ClScaleState& state = f.state<ClScaleState>();
    state.activation = ClActivation::of(f.parameters<ScaleLayer>().activation);
    const bool has_slopes = Act(state.activation.code) == Act::prelu, has_addends = f.constants.size() > 1u + has_slopes;
    require(!f.constants.empty(), tarn_bad_argument);
    state.like_output = f.constants[0].layout == TarnLayout::nchw;
    if (state.like_output) {
        Constant zeros = f.constants[0];
        std::ranges::fill(zeros.bytes, std::byte{});
        if (!has_addends) f.constants.insert(f.constants.begin() + 1, zeros);
        for (size_t i = 0; i < 2; ++i)
            for (int k = 0; k < dimensions; ++k) state.shapes[i][k] = f.constants[i].shape[volume_axes[k]];
    } else {
        store_vector(f, 0, true);
        store_vector(f, 1, has_addends);
    }
    store_vector(f, 2, has_slopes);
}
}

const TarnOpTypeDescriptor op_desc_scale = op_type<ScaleLayer, 0x7a>(25, copy_five, tarn_op_return_one);
const TarnKernelRecord cpu_kernel_scale = cpu_kernel<KernelState<10>, 0x198>(run);
const ClRecord cl_kernel_scale = cl_record<ClScaleState, 287>(on_opencl, describe_for_opencl);
const VulkanKernel vk_kernel_scale = vulkan_kernel<on_vulkan, 0x25d, 56>({adapt_to_vulkan});
const Operator op_scale = {
    "Scale", &op_desc_scale, {&cpu_kernel_scale, &cpu_kernel_scale},
    {&cl_kernel_scale}, {&vk_kernel_scale}};

Tensor scale(NetBuilder& b, Tensor x, Floats factor, Floats bias, Act act, Floats slopes) {
    const Shape whole = b.shape(x);
    const auto constant = [&](Role role, Floats data) {
        return factor.size() == size_t(whole.c) ? by_channel(role, data) : Constant{role, data, whole, TarnLayout::nchw};
    };
    std::vector<Constant> constants = {constant(Role::weights, factor)};
    if (!bias.empty()) constants.push_back(constant(Role::bias, bias));
    if (act == Act::prelu) constants.push_back(by_channel(Role::like_data, slopes));
    return b.add<ScaleLayer>(op_scale, {{x}, constants}, [&](ScaleLayer& l) { l.activation = uint32_t(act); });
}
}
