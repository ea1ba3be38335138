#include "ops/frame/activation.h"

#include "ops/frame/vector.h"

namespace ops {
namespace {
template <class T, class Function> void map_in_place(T* data, int count, Function function) {
    int i = 0;
    for (; i + lanes<float> <= count; i += lanes<float>) store_floats(function(load_floats(data + i)), data + i);
    if (i < count) store_floats(function(load_floats(data + i, count - i)), data + i, count - i);
}

template <class T> int activate(const ViewOf<T>& out, const T* slopes, Act kind) {
    if (!out.data || kind == Act::none || kind > Act::prelu || (kind == Act::prelu && !slopes)) return tarn_bad_argument;
    each_run([&](int n, int c, int y, int z, int count) {
        T* const data = out.at(n, c, y, 0, z);
        const Vector<float> zero = splat(0), six = splat(6), slope = splat(kind == Act::prelu ? float(slopes[c]) : 0);
        if (kind == Act::relu) map_in_place(data, count, [=](Vector<float> v) { return v < zero ? zero : v; });
        else if (kind == Act::relu6) map_in_place(data, count, [=](Vector<float> v) { return v < zero ? zero : v > six ? six : v; });
        else map_in_place(data, count, [=](Vector<float> v) { return v <= zero ? v * slope : v; });
    }, out);
    return tarn_ok;
}

template <class T> int activate_as(TarnNet* net, uint32_t layer, const ViewOf<T>& out, Act kind) {
    const T* const slopes = kind == Act::prelu ? constant_data<T>(net, layer, constant_count(net, layer) - 1, out.shape.c) : nullptr;
    return activate(out, slopes, kind);
}
}

int activate(TarnNet* net, uint32_t layer, const TensorView& out, uint32_t kind) {
    if (!kind) return tarn_ok;
    if (out.step[dim_w] != 1) return tarn_unsupported;
    return out.type == DataType::f16 ? activate_as<Half>(net, layer, out, Act(kind)) : activate_as<float>(net, layer, out, Act(kind));
}

int cpu_fused_activation_f32(float* data, const float* slopes, int channels, int rows, int columns, ptrdiff_t plane,
                             Act kind) {
    return activate<float>(TensorView{data, DataType::f32, {1, channels, rows, columns}, {0, plane, columns, 1, 0}}, slopes, kind);
}
}
