// The layers that sum, in 8 and 16 bits: with any activation, border and grouping, as only Vulkan takes them.
#include "case.h"
#include "ops/matrix/matrix.h"
#include "ops/normalisation/normalisation.h"

namespace {
const std::vector<DataType> whole_types = {DataType::u8, DataType::i16};

// Serves both directions of convolution: the type of the options picks the layer and its reference
// at compile time. The number of weights follows the same rule for both, with input channels
// divided by groups: 6 / 2 · 9 = 27 for each of the 10 outputs of "groups of 3".
template <class Options> Case windowed(std::string name, Shape in, int outputs, Options options, bool biased = true) {
    return {name, whole_types, [=](Net& n) {
        const Value x = n.input(in);
        Options o = options;
        const Floats weights = n.numbers(size_t(outputs * in.c / o.groups * o.kernel.h * o.kernel.w), {-0.6f, 1}),
                     bias = biased ? n.numbers(size_t(outputs)) : Floats{};
        if (o.act == Act::prelu) o.slopes = n.numbers(size_t(outputs), {-3, 3});      // beyond the input's range
        if constexpr (std::is_same_v<Options, ConvOptions>) {
            // A border value in the table only says that there is one. The number used is the
            // first of the input, so the 1 written there does not reach the layer.
            if (o.border_value != 0) o.border_value = x.data[0];                      // one that the input can store
            const Tensor y = conv(n.b, x, o, weights, bias);
            return n.made(y, plain_conv(x, n.b.shape(y), o, weights, bias));
        } else {
            const Tensor y = deconv(n.b, x, o, weights, bias);
            return n.made(y, plain_deconv(x, n.b.shape(y), o, weights, bias));
        }
    }};
}
// A pointer to a function carries no default arguments, so each entry below has to say whether it
// has a bias. In return, the type of the options is settled, and they can be written as a braced
// list.
constexpr auto convolution = windowed<ConvOptions>;
constexpr auto deconvolution = windowed<DeconvOptions>;

// Nearly the largest products, 1,152 of them: beyond 2²⁴ with 8 bits, beyond 2³² with 16. What is left after the
// bias, or after as many negative ones, is seen in steps of a few units.
Value cancelled_sum(Net& n) {
    constexpr int inputs = 128, taps = 9;
    const bool bytes = n.type == DataType::u8;
    const int top = bytes ? UINT8_MAX : UINT16_MAX, channels = bytes ? inputs : 2 * inputs;
    Plain values({1, channels, 3, 9});
    // The input holds the top value except in the middle row of channel 1, which falls by one with
    // each column. A window starting at column w therefore misses w + (w + 1) + (w + 2) = 3w + 3
    // units, the only part that outlives the cancelling.
    const Value x = n.input(values.fill([&](int, int c, int h, int w) { return top - (c == 1 && h == 1) * w; }));
    std::vector<float> weights(size_t(channels * taps), bytes ? 255 : 127), bias = {0};
    // With bytes, the bias takes away 255 · 255 · 1,152 = 74,908,800, a multiple of 128 that a
    // float holds exactly. With 16 bits, the second half of the channels has weight -127 and
    // cancels the first. Weights 128 and 126 fall on equal inputs and add up to 2 · 127, so they
    // leave the sum as it was.
    if (bytes) bias[0] = -255.0f * 255 * inputs * taps;
    else std::fill(weights.begin() + inputs * taps, weights.end(), -127), weights[0] = 128, weights[1] = 126;
    const Tensor y = conv(n.b, x, {.kernel = 3}, weights, bias);
    return n.made(y, plain_conv(x, n.b.shape(y), {.kernel = 3}, weights, bias));
}

Value long_inner_product(Net& n) {
    constexpr int inputs = 40000;                 // of 255 × 255, they pass 2³¹
    Plain values({1, inputs / 20, 4, 5});
    const Value x = n.input(values.fill([](int, int, int, int) { return 1; }));
    std::vector<float> weights(2 * inputs, 1);
    // The first output has zeros for half its weights and the second has none. With ones as input,
    // the sums are 20,000 and 40,000, which is what the formula with c + 1 gives.
    std::fill_n(weights.begin(), inputs / 2, 0);
    return n.made(inner_product(n.b, x, {}, weights), [](int, int c, int, int) { return inputs / 2 * (c + 1); });
}

Case place_of(std::string name, bool largest) {
    return {name, whole_types, [=](Net& n) {
        const Value x = n.input({2, 5, 3, 7});
        const Tensor y = largest ? argmax(n.b, x, dim_w, n.type) : argmin(n.b, x, dim_c, n.type);
        return n.made(y, [&](int item, int c, int h, int w) {
            // The smallest is found as the largest of the negated values, so one search serves
            // both. The axes differ: columns for the largest, channels for the smallest.
            const auto value = [&](int i) { return largest ? x(item, c, h, i) : -x(item, i, h, w); };
            int best = 0;
            // The strict comparison keeps the first of equal values, so the layer has to give the
            // lowest place on a tie.
            for (int i = 1; i < x.shape[largest ? dim_w : dim_c]; ++i) best = value(i) > value(best) ? i : best;
            return best;
        }, Range{-2, 9});
    }};
}
}

Cases whole_sums_cases() {
    using enum BorderMode;
    // Widths in the names are those of the output: 8 columns without pads give 6, and 11 with
    // stride 2 give (11 - 3) / 2 + 1 = 5. The uneven window spans 5 columns when dilated, and 15 +
    // 2 + 1 columns at stride 3 give 5 as well.
    Cases all = {
        convolution("3 x 3, width 13", {2, 5, 3, 13}, 6, {.kernel = 3, .pad = 1, .act = Act::prelu}, true),
        convolution("3 x 3, width 6", {2, 5, 5, 8}, 5, {.kernel = 3}, false),
        convolution("3 x 3, width 5", {1, 3, 4, 5}, 5, {.kernel = 3, .pad = 1, .border_value = 1}, false),
        convolution("1 x 1, width 13", {2, 9, 2, 13}, 5, {.act = Act::relu}, true),
        convolution("1 x 1, padded", {1, 5, 2, 4}, 3, {.pad = 1}, false),
        convolution("uneven window", {2, 5, 7, 15}, 6,
                    {.kernel = {2, 3}, .stride = {2, 3}, .dilation = {3, 2}, .pad = {0, 2, 3, 1}, .border = reflect},
                    true),
        convolution("stride 2, width 5", {1, 3, 5, 11}, 7, {.kernel = 3, .stride = 2, .act = Act::relu6}, false),
        convolution("depthwise", {2, 5, 4, 13}, 5, {.kernel = 3, .pad = 1, .border_value = 1, .groups = 5}, true),
        convolution("two of each channel", {1, 3, 4, 6}, 6, {.groups = 3}, false),
        convolution("groups of 3", {2, 6, 4, 5}, 10, {.kernel = 3, .pad = 1, .groups = 2, .act = Act::prelu}, false),
        convolution("groups of 3, mirrored", {1, 9, 4, 6}, 3,
                    {.kernel = 3, .pad = 1, .border = symmetric, .groups = 3}, true),
        {"a large sum that cancels", whole_types, cancelled_sum},
        deconvolution("spread 4 x 4", {2, 5, 3, 5}, 6, {.kernel = 4, .stride = 2, .pad = {1, 0, 2, 1}}, true),
        deconvolution("spread, dilated", {2, 5, 3, 5}, 6,
                      {.kernel = {2, 3}, .stride = {2, 3}, .dilation = 2, .out_pad = {0, 0, 1, 2}, .act = Act::prelu},
                      false),
        deconvolution("spread in groups", {1, 6, 3, 5}, 4, {.kernel = 3, .stride = 2, .groups = 2}, true),
        deconvolution("spread depthwise", {1, 5, 3, 5}, 5, {.kernel = 4, .stride = 2, .groups = 5}, true),
        {"a long inner product", whole_types, long_inner_product},
        place_of("argmax", true),
        place_of("argmin", false),
    };
    // Those that other back ends have in fewer types.
    const auto borrow = [&](Cases cases, std::initializer_list<const char*> names) {
        for (Case& c : cases) {
            const auto is_named = [&](const char* start) { return c.name.starts_with(start); };
            // Names are matched by their start, so one word can bring in several cases. Those that
            // list fewer types than the real ones are left out even if named.
            if (std::ranges::none_of(names, is_named) || c.types.size() < real_types.size()) continue;
            // A case that Vulkan refuses is not borrowed.
            const bool refused = std::ranges::count(c.refusals, Backend::vulkan, &Case::Refusal::backend);
            // If the case already runs with u8 where it comes from, only i16 is left to add;
            // otherwise both whole types are.
            c.types = std::ranges::count(c.types, DataType::u8) ? std::vector{DataType::i16} : whole_types;
            if (!refused) all.push_back(c);
        }
    };
    borrow(matrix_cases(), {"product", "constant", "input", "items", "inner product"});
    borrow(normalisation_cases(), {"softmax", "instance norm", "norm, times", "group norm"});
    return all;
}
