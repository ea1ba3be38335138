// Scale: x · scale + bias, with one pair for each channel or one for each element.
#include <algorithm>

#include "common/check.h"
#include "ops/elements/elements.h"
#include "ops/frame/activation.h"
#include "ops/frame/byte_finish.h"
#include "ops/frame/byte_map.h"
#include "ops/frame/map.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/requantise.h"
#include "ops/frame/saturating.h"
#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/quantised.h"
#include "ops/frame/weighted.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// The layout is fixed byte for byte: the head takes 32 bytes, activation stands at 44 and the
// whole takes 80. A new field has to take its room from the reserved words, or the assertion below
// fails.
struct ScaleLayer {
    TarnLayer head;
    uint32_t reserved = 0;
    // Written by finish for the CPU and read by the byte version of scale_planes; they stay 0 for
    // floats and halves.
    int32_t multiplier = 0, shift = 0;        // 8-bit data
    uint32_t activation = 0;
    uint32_t reserved2[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(ScaleLayer) == 80 && offsetof(ScaleLayer, activation) == 44);

#pragma pack(push, 1)
struct CpuScaleState {
    Word tag;
    uint32_t reserved;
    uint64_t elements;                        // of the input that the model is stored with
    uint32_t reserved2[6];
};
#pragma pack(pop)
static_assert(sizeof(CpuScaleState) == 40);

// Notes the input's size only while is_new holds, so the count stays that of the stored model when
// x is resized later. is_for_each_element needs it to tell whether a rounded count can be trusted.
int prepare(TarnNet* net, uint32_t state, uint32_t layer, uint32_t) {
    if (is_new(net) && input_count(net, layer))
        at<CpuScaleState>(net, state)->elements = shape_of(input(net, layer)).elements();
    return tarn_ok;
}

// As many factors may be those of planes that have been turned since: their axes have to be those of x, in order. Some
// may be joined, as 2 x 15 for 2 x 3 x 5, or all of them, in a count that may be rounded up to fours: then x has to be
// as large as stored, since a smaller one can have the same count. Where there are more items than x has, it takes the
// first.
bool is_for_each_element(const TarnTensor& factors, const Shape& x, uint64_t stored_elements) {
    const auto& own = factors.dims;
    // Where the inner axes agree, only the batch may differ: factors for 4 items serve an x of 2,
    // but not the other way round.
    if (own[dim_c] == x.c && own[dim_h] == x.h && own[dim_w] == x.w) return own[dim_n] >= x.n;
    const int64_t all = int64_t(x.elements());
    const bool may_be_rounded = !stored_elements || x.elements() == stored_elements;       // 0: nobody has prepared it
    int next = 0;
    for (int axis = dim_n; axis <= dim_w; ++axis) {
        // Each axis of the factors takes axes of x until their product reaches it. For x = 1 x 2 x
        // 3 x 5 and factors 1 x 2 x 15 x 1, the 1 takes none, the 2 takes 1 and 2, the 15 takes 3
        // and 5, and the last 1 takes none.
        int64_t joined = 1;
        while (joined < own[axis] && next <= dim_w) joined *= x[next++];
        // Rounding is accepted only where a single axis holds all of x: 30 elements may be stored
        // as 32, since the product stops at 30 and aligned(30, 4) is 32.
        const bool is_rounded = may_be_rounded && joined == all && aligned(all, 4) == own[axis];
        if (joined != own[axis] && !is_rounded) return false;
    }
    return true;
}

// Floats and halves. The layout of the factors decides how they are spread: plain means one for
// each channel, nchw one for each element. For bytes, the call in run picks the overload below, as
// one that isn't a template wins over an equal match that is.
template <class T> int scale_planes(TarnNet* net, uint32_t layer, const ViewOf<T>& in, const ViewOf<T>& out) {
    const uint32_t activation = at<ScaleLayer>(net, layer)->activation;
    const TarnLayout form = constant(net, layer, 0)->layout;
    if (form != TarnLayout::plain && form != TarnLayout::nchw) return tarn_bad_argument;
    const bool by_channel = form == TarnLayout::plain;
    const int64_t count = by_channel ? in.shape.c : int64_t(in.shape.elements());
    // The slopes of a PReLU are the last constant, so they mustn't be taken for a bias: two
    // constants are factors and bias without PReLU, but factors and slopes with it.
    const bool has_bias = constant_count(net, layer) > (Act(activation) == Act::prelu ? 2u : 1u);
    const T* const factor = constant_data<T>(net, layer, 0, count);
    const T* const bias = has_bias ? constant_data<T>(net, layer, 1, count) : nullptr;
    const uint64_t stored_elements = at<CpuScaleState>(net, at<TarnLayer>(net, layer)->state)->elements;
    const bool fits = by_channel || is_for_each_element(*constant(net, layer, 0), in.shape, stored_elements);
    if (!factor || (has_bias && !bias) || !fits) return tarn_bad_argument;

    const auto of_channel = [&](int, int c) {
        const Lanes own_factor = splat(float(factor[c])), own_bias = splat(bias ? float(bias[c]) : 0);
        return [=](Lanes x) { return fused_add(x, own_factor, own_bias); };
    };
    // Gives the constant the shape of x, whatever axes it was stored with, so that joined axes
    // need no copy and surplus items at the end are left out. The cast only satisfies TensorView,
    // whose pointer isn't const; the maps take the view as an input.
    const auto each = [&](const T* values) -> ViewOf<T> {
        return TensorView{const_cast<T*>(values), in.type, in.shape}.dense();
    };
    const auto with_bias = [](Lanes x, Lanes by, Lanes added) { return fused_add(x, by, added); };
    if (by_channel) map_channels(out, of_channel, in);
    else if (!bias) map_elements(out, [](Lanes x, Lanes by) { return x * by; }, in, each(factor));
    else map_elements(out, with_bias, in, each(factor), each(bias));
    // Works in place on the finished output, so it has to come last. It returns at once where the
    // layer has no activation.
    return activate(net, layer, out, activation);
}

// Factors are bytes, which the layer's multiplier serves, or multipliers themselves. No zero point of the data counts,
// and the bias is added after the shift.
int scale_planes(TarnNet* net, uint32_t layer, const ViewOf<uint8_t>& in, const ViewOf<uint8_t>& out) {
    const ScaleLayer& l = *at<ScaleLayer>(net, layer);
    const TarnTensor& factors = *constant(net, layer, 0);
    if (factors.type != DataType::u8 && factors.type != DataType::i32) return tarn_unsupported;
    const uint8_t* const bytes = constant_data<uint8_t>(net, layer, 0, in.shape.c);
    const int32_t* const words = constant_data<int32_t>(net, layer, 0, in.shape.c);
    const int32_t* const bias = constant_data<int32_t>(net, layer, 1, in.shape.c);
    // Factors may come as either type, so one of the two pointers is enough. A missing bias is an
    // error only if the layer has a second constant; without one, 0 is added.
    if ((!bytes && !words) || (!bias && constant_count(net, layer) > 1) || !is_shift(l.shift)) return tarn_bad_argument;
    for (int c = 0; c < in.shape.c; ++c) {
        // Widened before the multiplication: a byte less its zero point, times a multiplier of 31
        // bits, can need about 39 bits.
        const int64_t factor = words ? words[c] : (int64_t{bytes[c]} - factors.zero_point) * l.multiplier;
        const int32_t shift = l.shift, added = bias ? bias[c] : 0;
        // Each channel has its own function and so its own table, which map_bytes builds only for
        // 256 items or more. The layer's activation isn't applied here, since finish admits only
        // one that the output's range implies.
        map_bytes(in.part(dim_c, c, 1), out.part(dim_c, c, 1),
                  [=](int x) { return requantise(saturated_product(x, factor), shift, added); });
    }
    return tarn_ok;
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const auto body = [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) -> int {
        // The check comes first because both versions of scale_planes read constant 0 straight
        // away.
        return constant_count(net, layer) ? scale_planes(net, layer, in, out) : tarn_bad_argument;
    };
    return run_as<float, Half, uint8_t>(net, layer, {.same_shape = true}, body);
}

// For bytes on the CPU, both zero points go into the bias, which then counts in steps of the output.
void finish(Finishing& f) {
    if (f.backend != Backend::cpu || f.in().type != DataType::u8) return;
    ScaleLayer& l = f.parameters<ScaleLayer>();
    // Throws for PReLU among others, so a second constant can only be the bias from here on.
    require_implied_by_range(f, Act(l.activation));
    Constant& factors = f.constants[0];
    require(factors.layout == TarnLayout::plain, tarn_unsupported);
    // A bias counts in steps of input scale times factor scale, so this one ratio takes both the
    // products and the bias to steps of the output.
    const double ratio = double(f.in().scale) * factors.quantisation.scale / f.out().scale;
    l.shift = shift_for({ratio});
    l.multiplier = multiplier(ratio, l.shift);

    std::vector<int32_t> folded;
    for (const int factor : factors.elements<uint8_t>()) {
        const double bias = f.constants.size() > 1 ? f.constants[1].elements<int32_t>()[folded.size()] : 0;
        // What the input's zero point would add to each product. With zero point 10, factor 4,
        // bias 100, ratio 0.5 and output zero point 3, the folded bias is (100 − 40) · 0.5 + 3 =
        // 33. An x of 20 then gives 20 · 4 · 0.5 + 33 = 73, the same as (10 · 4 + 100) · 0.5 + 3.
        const double at_zero = double(factor - factors.quantisation.zero_point) * f.in().zero_point;
        folded.push_back(nearest<int32_t>((bias - at_zero) * ratio + f.out().zero_point));
    }
    // From now on there is a bias even if none was given, in the place where scale_planes looks
    // for it. The list copies the factors before the assignment replaces the vector that the
    // reference points into.
    f.constants = {factors, Constant::given<int32_t>(folded, factors.shape)};
}

// One shader serves both layouts: the words say whether operands are tensors shaped like x or
// vectors of channels, and whether there is a bias. Input and output have equal shapes, so the
// same extents are passed twice.
void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const uint32_t activation = layer.parameters<ScaleLayer>().activation;
    const VulkanTensor in = layer.in(), out = layer.out();
    require(in.shape() == out.shape() && layer.constants() > 0, tarn_bad_argument);
    const bool for_each_element = constant(layer.net, layer.layer, 0)->layout == TarnLayout::nchw;
    const bool has_bias = layer.constants() > (Act(activation) == Act::prelu ? 2u : 1u);
    const auto operand = [&](uint32_t i, DataType type) {
        return for_each_element ? layer.tensor(i, in.shape(), type) : layer.vector(i, in.c, type);
    };
    const DataType of_bias = is_quantised(layer.type) ? DataType::i32 : layer.type;
    const VulkanTensor factors = operand(0, layer.type), bias = has_bias ? operand(1, of_bias) : layer.nothing(of_bias);
    const VulkanWords extents = in.planes(in.blocks());
    layer.pass(state, {.shader = "scale",
                       .constants = activation,
                       .bindings = {in.read(), out.written(), factors.constant(), bias.constant(),
                                    layer.slopes(activation, out.c).constant()},
                       .words = {extents, extents, in.n, in.d, for_each_element, has_bias, quantisation_words(in, out),
                                 factors.zero_point, factors.scale, bias.scale},
                       .global = out.texels(),
                       .local = by_eight_channels(out)});
}

void adapt_to_vulkan(Finishing& f) {
    const size_t slopes = Act(f.parameters<ScaleLayer>().activation) == Act::prelu;
    // Slopes aren't counted, so a layer with factors alone gets a bias of zeros in their shape and
    // layout. The loop below relies on it when it reads constant 1.
    if (f.constants.size() - slopes == 1) add_zero_bias(f, f.constants[0].shape, f.constants[0].layout);
    if (!is_quantised(f.in().type)) return;
    for (const int32_t bias : f.constants[1].elements<int32_t>())     // too large for its steps
        require(bias != INT32_MIN && bias != INT32_MAX, tarn_bad_argument);
}

#pragma pack(push, 1)
struct ClScaleState : ClOneKernel {
    ClActivation activation;
    uint32_t like_output;             // 1: factors and addends lie like the output; else there is one for each channel
    // The first row is for the factors, the second for the addends. operand replaces each 0 when
    // the layer is bound.
    int32_t shapes[2][dimensions];    // of both, as N, C, D, H, W; 0: the output's
    uint8_t reserved[76];
};
#pragma pack(pop)
static_assert(sizeof(ClScaleState) == 204);

// Of the two further records, whose operands always have one value for each channel.
#pragma pack(push, 1)
struct ClScaleByChannelState : ClOneKernel {
    ClActivation activation;
    int32_t shapes[2][dimensions];
    uint8_t reserved[88];

    // Bears the name of the field in ClScaleState, so the templates below can read either state.
    // Being 0, it makes operand return vectors and describe_for_opencl refuse factors for each
    // element.
    static constexpr uint32_t like_output = 0;
};
#pragma pack(pop)
static_assert(sizeof(ClScaleByChannelState) == 212);

// The factors or the addends.
template <class State> ClTensor operand(const ClLayer& l, size_t i, const ClTensor& out) {
    State& state = l.state<State>();
    Shape shape;
    for (int k = 0; k < dimensions; ++k) {
        // The size is written back to the state, so a 0 is replaced once and keeps that value.
        // This is done for vectors too, since on_opencl passes the shapes to the kernel either
        // way.
        if (!state.shapes[i][k] && l.step == ClLayer::Step::bind) state.shapes[i][k] = out[volume_axes[k]];
        shape[volume_axes[k]] = state.shapes[i][k];
    }
    if (state.like_output != 1) return l.vector(i, out.c);
    const ClTensor values = l.stored_tensor(i);
    require(values.shape() == shape && values.pitch == out.pitch && values.plane == out.plane, tarn_bad_argument);
    // An axis either matches the output or is 1: against a batch of 4, a batch of 1 or 4 passes
    // and one of 2 throws.
    for (const int axis : volume_axes) require(shape[axis] == 1 || shape[axis] == out[axis], tarn_bad_argument);
    return values;
}

template <class State> void on_opencl(ClLayer& l) {
    State& state = l.state<State>();
    if (const ClPass pass = l.pass(state.kernel, "scale")) {
        const ClTensor in = l.in(), out = l.out_like(in);
        const ClTensor factors = operand<State>(l, 0, out), addends = operand<State>(l, 1, out);
        const ClTensor slopes = l.slopes(2, out.c, state.activation.code);
        // These are references to the state, whose zeros the two calls of operand have filled in,
        // so those calls have to come before the bind.
        const auto& [first, second] = state.shapes;
        // The order of the arguments is the kernel's signature. The ten sizes run on from the last
        // two places of the Int16 into the Int8.
        pass.bind(out, {in, out, factors, addends, slopes, +state.activation.bound,
                        Int16{in.pitch, in.plane, out.d, out.c, out.pitch, out.plane, factors.pitch, factors.plane,
                              addends.pitch, addends.plane, slopes.pitch, slopes.plane, int32_t(state.activation.code),
                              state.like_output == 1, first[0], first[1]},
                        Int8{first[2], first[3], first[4], second[0], second[1], second[2], second[3], second[4]}});
    }
    l.convert_constants();
}

// Brings the constants into the fixed order that on_opencl reads: factors at 0, addends at 1,
// slopes at 2.
template <class State> void describe_for_opencl(Finishing& f) {
    State& state = f.state<State>();
    state.activation = ClActivation::of(f.parameters<ScaleLayer>().activation);
    const bool has_slopes = Act(state.activation.code) == Act::prelu;
    const bool has_addends = f.constants.size() > 1u + has_slopes;
    require(!f.constants.empty(), tarn_bad_argument);
    if (f.constants[0].layout == TarnLayout::nchw) {
        // Only ClScaleState has a field to set; for the other state the next line throws.
        if constexpr (std::is_same_v<State, ClScaleState>) state.like_output = 1;
        require(state.like_output == 1, tarn_bad_argument);
        Constant zeros = f.constants[0];
        std::ranges::fill(zeros.bytes, std::byte{});
        // Inserted ahead of any slopes, which moves them to place 2. The copy of the factors gives
        // the zeros the same type, shape and layout.
        if (!has_addends) f.constants.insert(f.constants.begin() + 1, zeros);
        for (size_t i = 0; i < 2; ++i)
            for (int k = 0; k < dimensions; ++k) state.shapes[i][k] = f.constants[i].shape[volume_axes[k]];
    } else {
        store_vector(f, 0, true);
        store_vector(f, 1, has_addends);
    }
    store_vector(f, 2, has_slopes);
}

template <class State, uint32_t id>
constexpr ClRecord scale_record = cl_record<State, id>(on_opencl<State>, describe_for_opencl<State>);
}

const TarnOpTypeDescriptor op_desc_scale = op_type<ScaleLayer, 0x7a>(25, copy_five, tarn_op_return_one);
const TarnKernelRecord cpu_kernel_scale = [] {
    TarnKernelRecord kernel = cpu_kernel<CpuScaleState, 0x198>(run);
    kernel.prepare = prepare;
    return kernel;
}();
const ClRecord cl_kernel_scale = scale_record<ClScaleState, 0x11f>;
const ClRecord cl_kernel_scale_b = scale_record<ClScaleByChannelState, 0x2bd>;
const ClRecord cl_kernel_scale_c = scale_record<ClScaleByChannelState, 0x337>;
const VulkanKernel vk_kernel_scale = vulkan_kernel<on_vulkan, 0x25d, 56>({adapt_to_vulkan});
// The same CPU record fills both places, as run itself tells floats, halves and bytes apart.
const Operator op_scale = {
    "Scale", &op_desc_scale, {&cpu_kernel_scale, &cpu_kernel_scale},
    {&cl_kernel_scale, &cl_kernel_scale_b, &cl_kernel_scale_c}, {&vk_kernel_scale, &vk_kernel_scale}};

Tensor scale(NetBuilder& b, Tensor x, Floats factor, Floats bias, Act act, Floats slopes, Operator::Kernel kernel) {
    const Shape whole = b.shape(x);
    // The number of factors decides: for x = 1 x 8 x 4 x 4, 8 are for channels, 128 for elements,
    // and 16 throw.
    const bool for_each_element = factor.size() != size_t(whole.c);
    require(!for_each_element || factor.size() == whole.elements(), tarn_bad_argument);
    require(bias.empty() || bias.size() == factor.size(), tarn_bad_argument);
    const auto constant = [&](Role role, Floats data) {
        return for_each_element ? Constant{role, data, whole, TarnLayout::nchw} : by_channel(role, data);
    };
    std::vector<Constant> constants = {constant(Role::weights, factor)};
    if (!bias.empty()) constants.push_back(constant(Role::bias, bias));
    // Slopes go last, because activate takes the layer's last constant for them.
    if (act == Act::prelu) constants.push_back(slopes_beside(b.record(x).type, slopes));
    const LayerDescription layer = {.inputs = {x}, .constants = constants, .kernel = kernel, .finish = finish};
    return b.add<ScaleLayer>(op_scale, layer, [&](ScaleLayer& l) { l.activation = uint32_t(act); });
}
}
