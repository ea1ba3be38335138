/*
 * Compares 3-D convolutions with a plain reference that works from the same input, weights, bias
 * and slopes. One builder turns a shape and options into a case, whose function runs later, once
 * for a net that sets the type. The reference is worked out over the shape that the layer's output
 * reports, so the layer has to be described first.
 */
#include "../plain_volume.h"
#include "case.h"

namespace {
Case volume(std::string name, Shape in, int outputs, Conv3dOptions options, bool biased = true) {
    return {name, options.act == Act::prelu ? real_types : real_and_bytes, [=](Net& n) {
        const Value x = n.input(in);
        // The captured options are const inside the lambda, so the slopes go into a copy.
        Conv3dOptions o = options;
        // Products summed for one output, which is also the number of weights per output channel:
        // 5 / 1 · 27 = 135 for "tiles", 6 / 6 · 27 = 27 for "depthwise".
        const int terms = in.c / o.groups * o.kernel.d * o.kernel.h * o.kernel.w;
        const Floats weights = n.numbers(size_t(outputs * terms));
        const Floats bias = biased ? n.numbers(size_t(outputs)) : Floats{};
        if (o.act == Act::prelu) o.slopes = n.numbers(size_t(outputs));
        n.allow_for_terms(size_t(terms), o.winograd_on_opencl);
        const Tensor y = conv3d(n.b, x, o, weights, bias);
        return n.made(y, plain_conv3d(x, n.b.shape(y), o, weights, bias));
    }, {{Backend::cpu, DataType::f16, tarn_no_room}}};        // the choice of kernels has no record for them
}
}

// The dilated window spans 2 · 2 + 1 = 5 samples along each axis, so its pads of 2 keep the size
// of 5 x 9 x 5.
Cases volumes_cases() {
    return {
        volume("3 x 3 x 3", {2, 3, 6, 13, 4}, 5, {.kernel = 3, .pad_begin = 1, .pad_end = 1, .act = Act::relu}),
        volume("many channels", {1, 17, 4, 5, 3}, 18, {.kernel = 3, .pad_begin = 1, .pad_end = 1}),
        volume("stride 2", {1, 4, 7, 9, 5}, 6, {.kernel = 3, .stride = 2, .pad_begin = 1, .pad_end = 1}),
        without_opencl_kernel(volume("one sample, with slopes", {1, 5, 3, 7, 2}, 6, {.act = Act::prelu})),
        volume("depthwise", {1, 6, 5, 7, 3}, 6, {.kernel = 3, .pad_begin = 1, .pad_end = 1, .groups = 6}),
        volume("every other sample", {2, 10, 5, 13, 3}, 6, {.stride = 2, .groups = 2, .act = Act::prelu}),
        volume("groups, no pads, no bias", {2, 4, 6, 5, 4}, 6, {.kernel = 3, .groups = 2}, false),
        volume("dilated", {2, 3, 5, 9, 5}, 2,
               {.kernel = 3, .dilation = 2, .pad_begin = 2, .pad_end = 2, .border = BorderMode::reflect}),
        volume("stride 2, uneven pads", {2, 3, 7, 9, 6}, 3,
               {.kernel = 3, .stride = 2, .pad_begin = {2, 1, 0}, .pad_end = {0, 1, 2},
                .border = BorderMode::replicate, .act = Act::relu}),
        volume("tiles", {2, 5, 5, 9, 3}, 6,
               {.kernel = 3, .pad_begin = 1, .pad_end = 1, .border_value = 0.5f, .act = Act::prelu,
                .winograd_on_opencl = true}),
        volume("tiles of two slices, no pads", {2, 2, 7, 6, 4}, 3, {.kernel = {2, 3, 3}, .winograd_on_opencl = true},
               false),
    };
}
