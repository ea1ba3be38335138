// What is particular to the Vulkan records; the table of operators (nets.cpp) has the rest.
#include "../open_net.h"
#include "../plain.h"
#include "ops/elements/elements.h"
#include "ops/movement/movement.h"
#include "ops/normalisation/normalisation.h"
#include "support/test_gpu.h"

namespace {
constexpr uint32_t with_eight_columns = 0x10DE;           // a vendor

Plain whole(Shape shape, unsigned seed) {
    Plain values(shape);
    values.data = whole_numbers(shape.elements(), seed);
    return values;
}

// In a net planned for a larger input: the memory has margins, and they hold NaN.
template <class Describe> std::vector<float> run_smaller(const Plain& x, DataType type, Describe describe) {
    NetBuilder b(type);
    b.output(describe(b, b.input({x.shape.n, x.shape.c, x.shape.h + 2, x.shape.w + 1})));
    OpenNet opened(b.finish(Backend::vulkan));
    const int32_t dims[] = {x.shape.n, x.shape.c, x.shape.h, x.shape.w};
    Tarn_Net_SetInputShape(opened.net, 0, dims);
    return opened.run({x.data});
}

// Asks the builder alone for the output's shape; no model is finished and no net is opened.
template <class Describe> Shape shape_after(Shape in, Describe describe) {
    NetBuilder b;
    return b.shape(describe(b, b.input(in)));
}

// Of small whole numbers, so that any order of the sums gives the same.
template <class Options>
void expect_exact(Shape in, int outputs, Options o, bool has_bias, DataType type = DataType::f32) {
    constexpr bool forward = std::is_same_v<Options, ConvOptions>;
    const Plain x = whole(in, 1);
    // One weight for each output, input of its group and place in the window: 6 to 9 channels in 3
    // groups with a 3 x 3 window need 9 x 6 / 3 x 9 = 162. Without a bias its vector is empty.
    const std::vector<float> weights = whole_numbers(size_t(outputs * in.c / o.groups * o.kernel.h * o.kernel.w), 2),
                             bias = whole_numbers(has_bias ? size_t(outputs) : 0, 3),
                             slopes = whole_numbers(size_t(outputs), 4);
    // The slopes are set whatever the activation is. The device and the reference get the same
    // options, so both see them alike.
    o.slopes = slopes;
    const auto describe = [&](NetBuilder& b, Tensor input) {
        if constexpr (forward) return conv(b, input, o, weights, bias);
        else return deconv(b, input, o, weights, bias);
    };
    // The shape follows from the real input, not from the larger one that run_smaller plans for,
    // so the reference has the size that the net must give after shrinking.
    const Shape out = shape_after(in, describe);
    SCOPED_TRACE(testing::Message() << in.c << " to " << outputs << " channels, window "
                                    << o.kernel.h << " x " << o.kernel.w);
    // The comparison is exact for f16 too, which holds every whole number only up to 2048, so
    // larger inputs, windows or values can break it without any error in a layer.
    if constexpr (forward) EXPECT_EQ(run_smaller(x, type, describe), plain_conv(x, out, o, weights, bias).data);
    else EXPECT_EQ(run_smaller(x, type, describe), plain_deconv(x, out, o, weights, bias).data);
}

// A layer that leaves NaN in the spare lanes of its output: 0 / 0 there, 1 elsewhere.
Tensor ones_beside_nan(NetBuilder& b, Shape shape) {
    // Zero times the input plus one makes each real channel 1, whatever is fed in. Only a channel
    // count that is no multiple of four leaves spare lanes.
    const std::vector<float> ones(size_t(shape.c), 1), zeros(ones.size());
    const Tensor x = scale(b, b.input(shape), zeros, ones);
    return eltwise(b, {x, x}, Combine::quotient);
}

SUITE_IN_BOTH_MODES(VulkanRecords);
}

TEST_P(VulkanRecords, ConvolutionsOfWholeNumbersAreExact) {
    using enum BorderMode;
    // The groups are chosen so that their edges fall inside a pixel of four lanes, such as 10
    // inputs in 2 groups of 5. A pad of 11 is more than either side of the 5 x 9 input, so one
    // reflection isn't enough: 11 places before a row of 9 folds to 11, and that again to 5.
    const struct {
        int inputs, outputs;
        ConvOptions options;
        bool has_bias = true;
    } cases[] = {
        {5, 6, {.kernel = 3, .pad = 1, .act = Act::prelu}, false},
        {5, 3, {.kernel = {2, 3}, .stride = {2, 3}, .dilation = {3, 2}, .pad = {0, 2, 3, 1}}},
        {3, 5, {.kernel = 3, .pad = 1, .border_value = 2}},
        {2, 2, {.kernel = 3, .pad = {2, 11, 7, 1}, .border = reflect}},               // wider than the input
        {5, 5, {.kernel = 3, .pad = {7, 2, 1, 11}, .border = symmetric, .groups = 5}},
        {6, 9, {.kernel = 3, .stride = 2, .pad = 2, .border = replicate, .groups = 3, .act = Act::prelu}},
        {10, 2, {.kernel = {1, 2}, .pad = {0, 0, 1, 1}, .groups = 2}, false},
        {3, 6, {.kernel = 1, .groups = 3}},
    };
    for (const auto& c : cases) expect_exact({2, c.inputs, 5, 9}, c.outputs, c.options, c.has_bias);
}

TEST(VulkanVendors, OneHasConvolutionsOfEightColumns) {
    NEEDS_VULKAN();
    // Made before any net is opened and kept to the end of the test, so that every net below sees
    // this vendor.
    const TestGpu gpu({.vendor = with_eight_columns});
    // A width of 19 is two runs of eight columns and three left over, so the last run is only
    // partly filled.
    for (const DataType type : {DataType::f32, DataType::f16})
        expect_exact({2, 5, 4, 19}, 6, ConvOptions{.kernel = 3, .pad = 1}, true, type);
}

TEST_P(VulkanRecords, DeconvolutionsOfWholeNumbersAreExact) {
    // Here out_pad goes up to 3 with a stride of 2, which widens the output by more than one
    // stride.
    const struct {
        int inputs, outputs;
        DeconvOptions options;
        bool has_bias = true;
    } cases[] = {
        {5, 5, {.kernel = 3, .stride = 2, .pad = {0, 1, 0, 0}, .out_pad = {0, 0, 3, 2}, .groups = 5}},
        {6, 9, {.kernel = 4, .stride = 2, .pad = {3, 2, 0, 1}, .groups = 3, .act = Act::prelu}, false},
        {5, 6, {.kernel = {2, 3}, .stride = {2, 3}, .dilation = {2, 2}, .pad = 1}},
    };
    for (const auto& c : cases) expect_exact({2, c.inputs, 3, 5}, c.outputs, c.options, c.has_bias);
}

TEST_P(VulkanRecords, SpareLanesReachNoResult) {
    // The default window is 1 x 1, so five inputs and five outputs take 25 weights. Each sum is
    // then 5 x 1 = 5, and softmax over five equal channels gives 0.2.
    const std::vector<float> ones(25, 1), input(10);
    NetBuilder b;
    const Tensor x = ones_beside_nan(b, {1, 5, 1, 2});
    const Tensor sums = conv(b, x, {}, ones), spread = deconv(b, x, {}, ones), shares = softmax(b, x, dim_c);
    b.output(concat(b, {x, sums, spread, shares}));
    std::vector<float> wanted;
    for (const float value : {1.f, 5.f, 5.f, 0.2f}) wanted.insert(wanted.end(), 10, value);
    // NaN equals nothing, itself included, so a single one that gets through fails the comparison.
    EXPECT_EQ(OpenNet(b.finish(Backend::vulkan)).run({input}), wanted);
}

TEST_P(VulkanRecords, DifferencesAndMinimaTakeAConstantToo) {
    // Cast straight to Combine, so these must keep to its numbering.
    constexpr uint32_t minimum = 4, difference = 5;
    // One constant and one slope for each channel. The first item gives 0 - 1 = -1, times 2 is -2,
    // and 1 - 5 = -4, times 3 is -12; the second gives 8 and 1. The minimum with the single 4,
    // spread over all, then leaves -2, -12, 4, 1.
    const std::vector<float> constant = {1, 5}, slopes = {2, 3};
    NetBuilder b;
    const Tensor x = b.input({2, 2, 1, 1}), y = b.input({1, 1, 1, 1});
    const Tensor less =
        eltwise(b, {x}, Combine(difference), {.constant = constant, .act = Act::prelu, .slopes = slopes});
    b.output(eltwise(b, {less, y}, Combine(minimum)));
    EXPECT_EQ(OpenNet(b.finish(Backend::vulkan)).run({{0, 1, 9, 6}, {4}}), (std::vector<float>{-2, -12, 4, 1}));
}

TEST_P(VulkanRecords, CornersOfOneRowAreTheFirstRow) {
    NetBuilder b;
    // Aligned corners divide by the output size less one, which is 0 for a single row; the second
    // row must then have no part in the result. The columns lie at 0, 0.5 and 1, so the middle one
    // is 3.
    b.output(resize_bilinear(b, b.input({1, 1, 2, 2}), {1, 3}, Samples::at_corners));
    EXPECT_EQ(OpenNet(b.finish(Backend::vulkan)).run({{2, 4, 8, 16}}), (std::vector<float>{2, 3, 4}));
}

TEST_P(VulkanRecords, WhatNoneCanHoldIsRefusedAtCreation) {
    using Describe = Tensor (*)(NetBuilder&, Tensor);
    const Describe cases[] = {
        [](NetBuilder& b, Tensor x) { return eltwise(b, {x, x, x}, Combine::sum); },
        [](NetBuilder& b, Tensor x) { return conv(b, x, {.kernel = 2}, x); },
        [](NetBuilder& b, Tensor x) { return deconv(b, x, {.kernel = 2}, x); },
        [](NetBuilder& b, Tensor x) { return pool_with_index(b, x, {.window = 2})[1]; },
        [](NetBuilder& b, Tensor x) { return concat(b, {x, x, x}); },                 // for each of three items
        [](NetBuilder& b, Tensor x) { return b.fix(softmax(b, x, dim_c), {.type = DataType::f16}); },
    };
    for (const Describe& describe : cases) {
        NetBuilder b;
        // One shape serves all the cases: as the weights of the convolution it is 3 outputs of 1
        // input with a 2 x 2 window, and in concat 3 tensors of 3 items make nine pieces.
        b.output(describe(b, b.input({3, 1, 2, 2})));
        // Nothing is run: the status has to be there as soon as the net is opened.
        EXPECT_EQ(OpenNet(b.finish(Backend::vulkan)).status, tarn_unsupported) << &describe - cases;
    }
}
