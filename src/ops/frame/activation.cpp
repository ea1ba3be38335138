/*
 * Computes activations on vectors of floats or halves. A layer's fused activation enters through
 * the overload that takes a net, which finds the slopes and passes the output as both source and
 * target. The other overload checks the views and the kind, then picks the item type for
 * activate_as, where only PReLU has to go channel by channel.
 */
#include "ops/frame/activation.h"

#include "ops/frame/map.h"

namespace ops {
namespace {
template <class T> void activate_as(const ViewOf<T>& in, const ViewOf<T>& out, Act kind, const Slopes& slopes) {
    const auto leaky = [&](int, int c) {
        // The slope passes through T, so a float slope is rounded to a half where the data are
        // halves.
        return [slope = splat(float(T(slopes[c])))](Lanes x) { return x > 0 ? x : x * slope; };
    };
    if (kind == Act::relu) map_elements(out, [](Lanes x) { return at_least(x, splat(0)); }, in);
    else if (kind == Act::relu6) map_elements(out, [](Lanes x) { return within(x, 0, 6); }, in);
    else map_channels(out, leaky, in);
}
}

float Slopes::operator[](int channel) const {
    const int i = shared ? 0 : channel;
    return type == DataType::f16 ? float(static_cast<const Half*>(data)[i]) : static_cast<const float*>(data)[i];
}

Slopes slopes_in(TarnNet* net, uint32_t layer, size_t constant, const TensorView& out, bool shared) {
    for (const DataType type : {out.type, DataType::f32})
        if (const void* const data = constant_data(net, layer, constant, type, shared ? 1 : out.shape.c))
            return {data, type, shared};
    return {};
}

int activate(const TensorView& in, const TensorView& out, Act kind, const Slopes& slopes) {
    if (!in.data || !out.data || (out.type != DataType::f32 && out.type != DataType::f16)) return tarn_bad_argument;
    if (kind == Act::none || kind > Act::prelu || (kind == Act::prelu && !slopes.data)) return tarn_bad_argument;
    if (out.type == DataType::f16) activate_as<Half>(in, out, kind, slopes);
    else activate_as<float>(in, out, kind, slopes);
    return tarn_ok;
}

int activate(TarnNet* net, uint32_t layer, const TensorView& out, uint32_t kind) {
    // No activation has to end here, since the overload below it refuses Act::none.
    if (!kind) return tarn_ok;
    if (out.step[dim_w] != 1) return tarn_unsupported;
    return activate(out, out, Act(kind), slopes_in(net, layer, constant_count(net, layer) - 1, out));
}
}
