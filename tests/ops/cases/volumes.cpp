#include "../plain_volume.h"
#include "case.h"

namespace {
Case volume(std::string name, Shape in, int outputs, Conv3dOptions options) {
    return {name, options.act == Act::prelu ? real_types : real_and_bytes, [=](Net& n) {
        const Value x = n.input(in);
        Conv3dOptions o = options;
        const int terms = in.c / o.groups * o.kernel.d * o.kernel.h * o.kernel.w;
        const Floats weights = n.numbers(size_t(outputs * terms)), bias = n.numbers(size_t(outputs));
        if (o.act == Act::prelu) o.slopes = n.numbers(size_t(outputs));
        if (n.type == DataType::f16) n.tolerance = std::sqrt(float(terms));
        const Tensor y = conv3d(n.b, x, o, weights, bias);
        return n.made(y, plain_conv3d(x, n.b.shape(y), o, weights, bias));
    }, {{Backend::cpu, DataType::f16, tarn_no_room}}};        // the choice of kernels has no record for them
}
}

Cases volumes_cases() {
    return {
        volume("3 x 3 x 3", {2, 3, 6, 13, 4}, 5, {.kernel = 3, .pad_begin = 1, .pad_end = 1, .act = Act::relu}),
        volume("many channels", {1, 17, 4, 5, 3}, 18, {.kernel = 3, .pad_begin = 1, .pad_end = 1}),
        volume("stride 2", {1, 4, 7, 9, 5}, 6, {.kernel = 3, .stride = 2, .pad_begin = 1, .pad_end = 1}),
        volume("one sample, with slopes", {1, 5, 3, 7, 2}, 6, {.act = Act::prelu}),
        volume("depthwise", {1, 6, 5, 7, 3}, 6, {.kernel = 3, .pad_begin = 1, .pad_end = 1, .groups = 6}),
    };
}
