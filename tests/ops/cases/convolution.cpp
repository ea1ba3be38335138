/*
 * Lists convolutions and deconvolutions with their plain counterparts. Each maker draws an input,
 * weights and bias, sets the tolerance for halves from the number of terms in a sum, calls the
 * builder, and then fills the truth in the shape that the builder reports. Weights are constants
 * in two of the makers and a second input of the net in the third.
 */
#include "case.h"

namespace {
// The product runs from left to right, so outputs times input channels must divide by the groups.
// The depthwise case gives 7 * 7 / 7 * 3 * 3 = 63 weights.
template <class Options> Floats weights_for(Net& n, Shape in, int outputs, const Options& o) {
    return n.numbers(size_t(outputs * in.c / o.groups * o.kernel.h * o.kernel.w));
}

Case convolution(std::string name, Shape in, int outputs, ConvOptions options) {
    // Slopes are tested in real types only, so bytes are left out for PReLU.
    return {name, options.act == Act::prelu ? real_types : real_and_bytes, [=](Net& n) {
        const Value x = n.input(in);
        const Floats weights = weights_for(n, in, outputs, options), bias = n.numbers(size_t(outputs));
        // The captured options are constant and shared by every run, while slopes live in one net.
        // Each run therefore fills in a copy.
        ConvOptions o = options;
        if (o.act == Act::prelu) o.slopes = n.numbers(size_t(outputs));
        // Weights for one output are the terms of one sum: in the case with stride 2, 189 / 7 =
        // 27.
        n.allow_for_terms(weights.size() / size_t(outputs), o.winograd_on_opencl);
        const Tensor y = conv(n.b, x, o, weights, bias);
        return n.made(y, plain_conv(x, n.b.shape(y), o, weights, bias));
    }};
}

Case given_weights(std::string name, Shape in, int outputs, ConvOptions options) {
    const Case c = {name, real_types, [=](Net& n) {
        ConvOptions o = options;
        // As a tensor, the weights have one kernel per item: 5 outputs from 3 channels make {15,
        // 1, 3, 3}.
        const Value x = n.input(in), weights = n.input({outputs * in.c / o.groups, 1, o.kernel.h, o.kernel.w});
        // Cases without an activation also go without a bias, so both forms of the call are
        // covered.
        const Floats bias = o.act == Act::none ? Floats{} : n.numbers(size_t(outputs));
        if (o.act == Act::prelu) o.slopes = n.numbers(size_t(outputs));
        n.allow_for_terms(weights.data.size() / size_t(outputs));
        const Tensor y = conv(n.b, x, o, weights.tensor, bias);
        return n.made(y, plain_conv(x, n.b.shape(y), o, weights.data, bias));
    }};
    // Vulkan has to refuse weights that come as a tensor, in both real types.
    return refused_by(Backend::vulkan, tarn_unsupported, c);
}

Case deconvolution(std::string name, Shape in, int outputs, DeconvOptions o) {
    return {name, real_and_bytes, [=](Net& n) {
        const Value x = n.input(in);
        const Floats weights = weights_for(n, in, outputs, o), bias = n.numbers(size_t(outputs));
        n.allow_for_terms(weights.size() / size_t(outputs));
        const Tensor y = deconv(n.b, x, o, weights, bias);
        // The output's size comes from the builder, so this compares values and doesn't test the
        // size by itself.
        return n.made(y, plain_deconv(x, n.b.shape(y), o, weights, bias));
    }};
}
}

Cases convolution_cases() {
    return {
        convolution("stride 2", {2, 3, 17, 13}, 7, {.kernel = 3, .stride = 2, .pad = 1, .act = Act::relu}),
        convolution("depthwise", {2, 7, 9, 7}, 7, {.kernel = 3, .pad = 1, .groups = 7, .act = Act::relu6}),
        convolution("1 x 1 with slopes", {2, 5, 3, 33}, 6, {.act = Act::prelu}),
        convolution("many channels", {1, 17, 7, 9}, 19, {.kernel = 3, .pad = 1}),
        convolution("5 x 5", {1, 3, 9, 13}, 6, {.kernel = 5, .pad = 2}),
        convolution("tiles", {2, 5, 7, 13}, 6, {.kernel = 3, .pad = 1, .act = Act::prelu, .winograd_on_opencl = true}),
        convolution("tiles without pads", {2, 3, 7, 11}, 5, {.kernel = 3, .winograd_on_opencl = true}),
        convolution("one tile, reflected", {2, 1, 3, 2}, 1,
                    {.kernel = 3, .pad = {2, 1, 0, 1}, .border = BorderMode::reflect, .winograd_on_opencl = true}),
        given_weights("given weights", {2, 3, 5, 7}, 5,
                      {.kernel = 3, .pad = 1, .border = BorderMode::replicate, .act = Act::prelu}),
        given_weights("given weights of 1 x 1", {2, 5, 3, 7}, 6, {}),
        given_weights("given weights in groups", {2, 4, 5, 7}, 6, {.kernel = 3, .groups = 2, .act = Act::relu}),
        given_weights("given weights, depthwise", {2, 3, 5, 7}, 3, {.kernel = 3, .pad = 1, .groups = 3}),
        deconvolution("spread, one more row", {2, 7, 9, 7}, 5, {.kernel = 3, .stride = 2, .pad = 1, .out_pad = {0, 0, 1, 0}}),
        deconvolution("spread, doubled", {1, 5, 3, 5}, 6, {.kernel = 2, .stride = 2}),
        without_opencl_kernel(
            deconvolution("spread in groups", {1, 6, 6, 10}, 4, {.kernel = 3, .pad = 1, .groups = 2})),
        deconvolution("spread, uneven pads", {1, 4, 6, 10}, 4, {.kernel = 4, .stride = 2, .pad = {1, 0, 2, 1}}),
        without_opencl_kernel(
            deconvolution("spread, dilated", {1, 4, 11, 21}, 3,
                          {.kernel = {5, 3}, .stride = {3, 1}, .dilation = {2, 3}, .act = Act::relu})),
        deconvolution("spread, four times", {1, 3, 9, 7}, 2, {.kernel = 4, .stride = 4}),
        without_opencl_kernel(
            deconvolution("spread with gaps", {1, 2, 4, 3}, 3, {.kernel = 2, .stride = 3, .out_pad = {0, 0, 2, 1}})),
    };
}
