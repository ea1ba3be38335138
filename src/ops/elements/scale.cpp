// Scale: x · scale + bias, with one pair for each channel or one for each element.
#include "ops/frame/activation.h"
#include "ops/net_builder.h"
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
    const TarnTensor& x = input(net, offset);
    if (x.type != TarnDataType::f32) return tarn_unsupported;
    const Planes in = planes(x), out = planes(output(net, offset));
    if (!in.data || !out.data) return tarn_no_data;
    const TarnTensor* const scale = constant(net, offset, 0);
    if (!scale || (scale->layout != TarnLayout::plain && scale->layout != TarnLayout::nchw)) return tarn_bad_argument;

    const bool by_channel = scale->layout == TarnLayout::plain;
    const int64_t count = by_channel ? in.channels : int64_t{in.items} * in.channels * in.samples();
    const bool has_bias = constant_count(net, offset) > (Act(l.activation) == Act::prelu ? 2u : 1u);
    const float* const factor = constant_data(net, offset, 0, count);
    const float* const bias = has_bias ? constant_data(net, offset, 1, count) : nullptr;
    if (!factor || (has_bias && !bias)) return tarn_bad_argument;

    for (int n = 0; n < out.items; ++n)
        for (int c = 0; c < out.channels; ++c) {
            const float* const from = in.at(n, c);
            float* const to = out.at(n, c);
            const ptrdiff_t place = by_channel ? c : (ptrdiff_t{n} * in.channels + c) * in.samples();
            const int step = by_channel ? 0 : 1;
            for (int i = 0; i < in.samples(); ++i)
                to[i] = __builtin_fmaf(from[i], factor[place + i * step], bias ? bias[place + i * step] : 0);
        }
    return activate(net, offset, out, l.activation);
}
}

const TarnOpTypeDescriptor op_desc_scale = op_type<ScaleLayer, 0x7a>(25, copy_five, tarn_op_return_one);
const TarnKernelRecord cpu_kernel_scale = cpu_kernel<KernelState<10>, 0x198>(run);
const Operator op_scale = {"Scale", &op_desc_scale, {&cpu_kernel_scale, &cpu_kernel_scale, nullptr}};

NetBuilder::Tensor NetBuilder::scale(Tensor x, Floats factor, Floats bias, Act act, Floats slopes) {
    const Shape whole = shape(x), one = {1, int32_t(factor.size()), 1, 1};
    const bool by_channel = factor.size() == size_t(whole[dim_c]);
    const auto constant = [&](Floats data) {
        return Constant{data, by_channel ? one : whole, by_channel ? TarnLayout::plain : TarnLayout::nchw};
    };
    std::vector<Constant> constants = {constant(factor)};
    if (!bias.empty()) constants.push_back(constant(bias));
    if (act == Act::prelu) constants.push_back({slopes, {1, int32_t(slopes.size()), 1, 1}});
    return add_layer(op_desc_scale, {&x, 1}, constants, 1,
                     [&](void* layer) { static_cast<ScaleLayer*>(layer)->activation = uint32_t(act); })[0];
}
}
