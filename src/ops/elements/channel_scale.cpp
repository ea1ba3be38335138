// Channel scale: multiplies each plane by one element of another input, then adds a third input if there is one.
#include <algorithm>

#include "ops/elements/elements.h"
#include "ops/frame/activation.h"
#include "ops/frame/byte_finish.h"
#include "ops/frame/map.h"
#include "ops/frame/requantise.h"
#include "ops/frame/saturating.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct ChannelScaleLayer {
    TarnLayer head;
    int32_t product_multiplier = 0, addend_multiplier = 0;   // 8-bit data, and
    int32_t shift = 22;                       // the shift after them
    uint32_t activation = 0;                  // Act
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(ChannelScaleLayer) == 80 && offsetof(ChannelScaleLayer, activation) == 44);

int shape(TarnNet* net, uint32_t offset) {
    // Batch and channels come from the factors, height and width from the larger of the two:
    // factors of 1x8x1x1 and x of 1x8x16x16 give 1x8x16x16. A third input has no say; run compares
    // it with the result.
    const Dims a = dims_of(input(net, offset, 0)), b = dims_of(input(net, offset, 1));
    return set_shape(output(net, offset), a.n, a.c, std::max(a.h, b.h), std::max(a.w, b.w));
}

// Without a third input, the addend has no data.
template <class T> struct Inputs {
    ViewOf<T> factors, x, addend;
};

int scale_planes(TarnNet* net, uint32_t layer, const Inputs<float>& in, const ViewOf<float>& out) {
    // Each plane gets a lambda that holds its factor by value, taken from the start of the
    // factors' plane.
    const auto product = [&](int n, int c) { return [factor = *in.factors.at(n, c)](Lanes x) { return x * factor; }; };
    const auto with_addend = [&](int n, int c) {
        return [factor = splat(*in.factors.at(n, c))](Lanes x, Lanes addend) { return fused_add(x, factor, addend); };
    };
    if (in.addend.data) map_channels(out, with_addend, in.x, in.addend);
    else map_channels(out, product, in.x);

    const Act act = Act(at<ChannelScaleLayer>(net, layer)->activation);
    if (act == Act::none) return tarn_ok;
    const size_t slopes = constant_count(net, layer) ? shape_of(*constant(net, layer, 0)).elements() : 0;
    // One slope serves the whole tensor, or there is one for each output channel; another number
    // would not match the planes. The activation then works in place on the scaled output.
    if (act == Act::prelu && slopes != 1 && slopes != size_t(out.shape.c)) return tarn_bad_argument;
    return activate(out, out, act, slopes_in(net, layer, 0, out, slopes == 1));
}

int scale_planes(TarnNet* net, uint32_t layer, const Inputs<uint8_t>& in, const ViewOf<uint8_t>& out) {
    const ChannelScaleLayer l = *at<ChannelScaleLayer>(net, layer);
    if (!is_shift(l.shift)) return tarn_bad_argument;
    // Without an addend, x stands in with a gain of 0: the loop below has two inputs to read in
    // either case, and the second adds nothing.
    const ViewOf<uint8_t>& addend = in.addend.data ? in.addend : in.x;
    const int64_t addend_gain = in.addend.data ? l.addend_multiplier : 0;
    const int64_t x_zero = in.x.zero_point, addend_zero = addend.zero_point;
    each_run([&, out_zero = out.zero_point](int n, int c, int y, int, int count) {
        // The factor is fixed for the plane, so it goes into the gain once. It is widened to 64
        // bits first, as the product may exceed 32.
        const int64_t gain = (int64_t{*in.factors.at(n, c)} - in.factors.zero_point) * l.product_multiplier;
        const uint8_t *const x = in.x.at(n, c, y), *const added = addend.at(n, c, y);
        uint8_t* const to = out.at(n, c, y);
        for (int i = 0; i < count; ++i) {
            const int64_t product = saturated_product(x[i] - x_zero, gain);
            // With a product multiplier of 2097152 and a shift of 22, an x 10 above its zero point
            // and a factor 4 above its own give 10 * 4 * 2097152 = 83886080, which the shift makes
            // 20; the output's zero point is added to that.
            to[i] = requantise(saturated_sum(product, (added[i] - addend_zero) * addend_gain), l.shift, out_zero);
        }
    }, out, in.x, addend);
    return tarn_ok;
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    if (!has_tensors(net, layer, {2, 3}, {1})) return tarn_bad_argument;
    const DataType type = output(net, layer).type;
    const Shape of_factors = shape_of(input(net, layer));
    if (type != DataType::f32 && type != DataType::u8) return tarn_unsupported;
    if (of_factors.h != 1 && of_factors.w != 1) return tarn_unsupported;
    for (uint32_t i = 0; i < input_count(net, layer); ++i) {
        const TarnTensor& each = input(net, layer, i);
        // The factors need just the same type; x and the addend must also have the output's exact
        // shape, as they are read row by row along with it.
        if (each.type != type || (i > 0 && shape_of(each) != shape_of(output(net, layer)))) return tarn_bad_argument;
    }
    return run_as<float, uint8_t>(net, layer, {}, [&]<class T>(const ViewOf<T>& factors, const ViewOf<T>& out) {
        const TensorView addend = input_count(net, layer) == 3 ? view(input(net, layer, 2)) : TensorView{};
        return scale_planes(net, layer, Inputs<T>{factors, view(input(net, layer, 1)), addend}, out);
    });
}

void finish(Finishing& f) {
    if (!is_quantised(f.out().type)) return;
    ChannelScaleLayer& l = f.parameters<ChannelScaleLayer>();
    // The 8-bit path applies no activation, so it has to follow from the output's range.
    require_implied_by_range(f, Act(l.activation));
    const std::vector<double> ratios = input_ratios(f, 3);
    // The scales of two inputs go into the product: a ratio of 0.2 for the factors and a scale of
    // 0.5 for x make 0.1.
    const double product = ratios[0] * f.in(1).scale, addend = ratios.size() == 3 ? ratios[2] : 0;
    // One shift for both multipliers, because their sum is shifted once.
    l.shift = shift_for({product, addend});
    l.product_multiplier = multiplier(product, l.shift);
    l.addend_multiplier = multiplier(addend, l.shift);
}
}

const TarnOpTypeDescriptor op_desc_broadcast_mul =
    op_type<ChannelScaleLayer, 0x144>(50, with_tensors<{2, 3}, {1}, shape>);
const TarnKernelRecord cpu_kernel_channel_scale = cpu_kernel<KernelState<9>, 0x270>(run);
const Operator op_channel_scale = {
    "ChannelScale", &op_desc_broadcast_mul, {&cpu_kernel_channel_scale, &cpu_kernel_channel_scale}};

Tensor channel_scale(NetBuilder& b, Tensor factors, Tensor x, const ChannelScaleOptions& o) {
    // The order matters: run takes input 0 as the factors, 1 as x and 2 as the addend.
    LayerDescription layer = {.inputs = {factors, x}, .finish = finish};
    if (o.addend) layer.inputs.push_back(*o.addend);
    if (o.act == Act::prelu) layer.constants.push_back(by_channel(Role::like_data, o.slopes));
    return b.add<ChannelScaleLayer>(op_channel_scale, layer, [&](auto& l) { l.activation = uint32_t(o.act); });
}
}
