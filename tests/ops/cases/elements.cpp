/*
 * Lists the layers that work element by element: sums and products of several inputs, functions of
 * one input, scaling, comparison, gating and normalising. A maker describes the layer's call and
 * gives the same formula as a lambda over places, which made() or moved() evaluates for the whole
 * output. Functions of one input are collected in maps() and the combinations in combinations(),
 * and elements_cases() appends both to its own list. Formulas read inputs after rounding, so they
 * must use the Value that input() returned.
 */
#include "ops/elements/elements.h"

#include <algorithm>
#include <cmath>

#include "case.h"
#include "ops/operators.h"

namespace {
using Types = std::vector<DataType>;
const Types floats_only = {DataType::f32}, bytes_only = {DataType::u8};
// The second shape has one number for each channel of the first.
constexpr Shape whole = {2, 6, 5, 3}, each = {2, 6, 1, 1};

// A second input of one sample for each channel, or of fewer channels, serves all that it stands for.
template <class With>
Case combined(std::string name, Types types, Combine operation, Shape first, Shape second, With with,
              std::vector<Case::Refusal> refusals = {}) {
    return {name, types, [=](Net& n) {
        // A divisor stays between 0.25 and 1, away from 0, while other operations also get
        // negative values.
        const Range of_second = {operation == Combine::quotient ? 0.25f : -0.5f, 1};
        const Value x = n.input(first), y = n.input(second, {.range = of_second});
        const Tensor result = eltwise(n.b, {x, y}, operation);
        const int channels = n.b.shape(result).c;
        return n.made(result, [&](int i, int c, int h, int w, int z) {
            // Rows and columns wrap, so an extent of 1 serves the whole map. Channels are spread
            // in blocks instead: 2 channels under 6 serve as 0, 0, 0, 1, 1, 1. Items and slices
            // are read as they are, so both inputs need as many as the result.
            return with(x(i, c * first.c / channels, h % first.h, w % first.w, z),
                        y(i, c * second.c / channels, h % second.h, w % second.w, z));
        });
    }, refusals};
}

template <class With>
Case of_three(std::string name, Types types, Combine operation, Shape shape, Shape last, With with) {
    return {name, types, [=](Net& n) {
        const Value x = n.input(shape), y = n.input(shape), z = n.input(last);
        return n.made(eltwise(n.b, {x, y, z}, operation), [&](int i, int c, int h, int w, int d) {
            // Only rows and columns of the last input wrap. It needs the same items, channels and
            // slices as the first two.
            return with(with(x(i, c, h, w, d), y(i, c, h, w, d)), z(i, c, h % last.h, w % last.w, d));
        });
    }, {no_floats_on_vulkan, no_halves_on_vulkan}};
}

Case rectified_sum(std::string name, Types types, Shape shape) {
    return {name, types, [=](Net& n) {
        const Value x = n.input(shape), y = n.input(shape);
        // The inputs' own ranges let a sum come near 1.55, so 0.8 makes a byte result clip at the
        // top as well as at 0. In real types made() ignores this range.
        return n.made(eltwise(n.b, {x, y}, Combine::sum, {.act = Act::relu}), [&](int i, int c, int h, int w, int z) {
            return activated(x(i, c, h, w, z) + y(i, c, h, w, z), Act::relu, 0);
        }, Range{0, 0.8f});
    }};
}

template <class With> Case with_constant(std::string name, Combine operation, With with) {
    // The layer gets one input and takes the other operand as a constant, with a number for each
    // of the three channels. OpenCL has to refuse this in both real types.
    return refused_by(Backend::opencl, tarn_unsupported, {name, real_types, [=](Net& n) {
        const Value x = n.input({2, 3, 5, 3});
        const Floats constant = n.numbers(3);
        return n.made(eltwise(n.b, {x}, operation, {.constant = constant}),
                      [&](int i, int c, int h, int w) { return with(x(i, c, h, w), constant[size_t(c)]); });
    }});
}

// A function of one input, at a width below, between and beyond whole vectors.
struct Map {
    std::string name;
    Types types;
    Range range;
    std::function<Tensor(NetBuilder&, Tensor)> call;
    // In doubles, so that the error of the truth itself stays far below what is tested.
    std::function<double(double)> truth;
    std::vector<Case::Refusal> refusals = {};
    // Only matters for bytes. Left empty, the result takes the range of its true values.
    std::optional<Range> clipped_to = {};
};

Case mapped(const Map& map) {
    // The map is captured by copy although it comes in by reference, since the array in maps() is
    // gone by the time the case runs.
    return {map.name, map.types, [=](Net& n) {
        // Each width adds an input of its own to the same net, with the same range, so the three
        // results differ only in how a row ends.
        const auto at_width = [&](int width) {
            const Value x = n.input({2, 5, 3, width}, {.range = map.range});
            return n.made(map.call(n.b, x), [&](int i, int c, int h, int w) { return map.truth(x(i, c, h, w)); },
                          map.clipped_to);
        };
        n.also_check(at_width(1));
        n.also_check(at_width(7));
        return at_width(33);
    }, map.refusals};
}

// In doubles exp(200), about 7e86, still fits, where a float would overflow. The same formula
// therefore serves the cases far from 0.
double logistic(double x) { return 1 / (1 + std::exp(-x)); }

// The exponent is handed on for every function, but only the two powers give one other than 0.
Map of_math(std::string name, MathFunction function, Range range, double (*truth)(double), float exponent = 0) {
    return {name, real_types, range, [=](NetBuilder& b, Tensor x) { return math(b, x, function, exponent); }, truth};
}

Cases maps() {
    using enum MathFunction;
    // Wrapped in lambdas because a std::function can't supply a default argument, nor choose
    // between overloads as it would have to for tanh.
    const auto exact_gelu = [](NetBuilder& b, Tensor x) { return gelu(b, x); };
    const auto near_gelu = [](NetBuilder& b, Tensor x) { return gelu(b, x, GeluForm::by_tanh); };
    const auto by_erf = [](double x) { return x * (1 + std::erf(x / std::sqrt(2))) / 2; };
    const auto by_tanh = [](double x) {
        return x * (1 + std::tanh(std::sqrt(2 / M_PI) * (x + 0.044715 * x * x * x))) / 2;
    };
    // At -200 the exponential is about 1e-87. Adding it to 1 first would lose it, so log1p takes
    // it directly.
    const auto soft = [](double x) { return std::log1p(std::exp(x)); };
    const auto rectified = [](double x) { return std::max(x, 0.0); };
    const auto tangent = [](NetBuilder& b, Tensor x) { return tanh(b, x); };
    // Ranges keep to where a function is defined: log starts at 0.1, and the reciprocal stays
    // below -0.25. The cube takes negative inputs, which the power of 1.7 can't. In the clipping
    // ReLU an input of 5 comes out as 2. The truth of the power uses 1.7f, the very float that the
    // layer gets.
    const Map all[] = {
        {"ReLU", real_and_bytes, {-60, 100}, relu, rectified},
        {"ReLU into a range that clips", bytes_only, {-3, 9}, relu, rectified, {}, Range{-0.5f, 2}},
        {"ReLU6", real_types, {-3, 9}, relu6, [](double x) { return std::clamp(x, 0.0, 6.0); }},
        {"sigmoid", real_and_bytes, {-6, 5}, sigmoid, logistic},
        {"sigmoid far from 0", real_types, {-200, 200}, sigmoid, logistic},
        {"tanh", real_and_bytes, {-3, 4}, tangent, [](double x) { return std::tanh(x); }},
        {"tanh far from 0", real_types, {-200, 200}, tangent, [](double x) { return std::tanh(x); }},
        {"hard swish", real_and_bytes, {-5, 4}, hardswish,
         [](double x) { return x * std::clamp(x + 3, 0.0, 6.0) / 6; }, {no_halves_on_cpu}},
        {"hard sigmoid", real_types, {-4, 4}, [](NetBuilder& b, Tensor x) { return hard_sigmoid(b, x, 0.2f, 0.4f); },
         [](double x) { return std::clamp(0.2 * x + 0.4, 0.0, 1.0); }, {no_halves_on_cpu}},
        {"ELU", real_types, {-6, 2}, [](NetBuilder& b, Tensor x) { return elu(b, x, 1.5f); },
         [](double x) { return x >= 0 ? x : 1.5 * std::expm1(x); }, {{Backend::cpu, DataType::f16, tarn_bad_argument}}},
        {"softplus", real_types, {-6, 4}, softplus, soft},
        {"softplus far from 0", real_types, {-200, 200}, softplus, soft},
        {"GELU", real_types, {-4, 2}, exact_gelu, by_erf},
        {"GELU by a tanh", real_types, {-4, 2}, near_gelu, by_tanh},
        {"GELU by a tanh, far from 0", real_types, {-200, 200}, near_gelu, by_tanh},
        of_math("absolute value", absolute, {-3, 2}, [](double x) { return std::abs(x); }),
        of_math("negation", negation, {-3, 2}, [](double x) { return -x; }),
        of_math("exp", exp, {-3, 2}, [](double x) { return std::exp(x); }),
        of_math("log", log, {0.1f, 9}, [](double x) { return std::log(x); }),
        of_math("square root", root, {0, 9}, [](double x) { return std::sqrt(x); }),
        of_math("power", power, {0.1f, 3}, [](double x) { return std::pow(x, 1.7f); }, 1.7f),
        of_math("cube", power, {-3, 2}, [](double x) { return x * x * x; }, 3),
        of_math("reciprocal", reciprocal, {-4, -0.25f}, [](double x) { return 1 / x; }),
    };
    Cases cases;
    for (const Map& map : all) cases.push_back(mapped(map));
    return cases;
}

Case leaky(std::string name, size_t slope_count, int width) {
    return {name, real_and_bytes, [=](Net& n) {
        const Value x = n.input({2, 5, 4, width});
        const Floats slopes = n.numbers(slope_count, {-0.5f, 1.5f});
        return n.made(prelu(n.b, x, slopes), [&](int i, int c, int h, int w) {
            // One slope serves all channels, as any channel modulo 1 is 0. Five slopes go by
            // channel.
            return activated(x(i, c, h, w), Act::prelu, slopes[size_t(c) % slope_count]);
        });
    }};
}

// Bytes are listed under floats, like the result.
Case normalized(std::string name, Types types, Format format) {
    return {name, types, [=](Net& n) {
        const Value x = n.input({2, 3, 3, 11}, format);
        // The format must carry a range, because its upper end is read here without a check.
        const Floats mean = n.numbers(3, {0, format.range->high}), factor = n.numbers(3);
        // The input may be of bytes while the net is of floats, so the result's type is set to the
        // net's own.
        const Tensor y = n.b.fix(normalize(n.b, x, mean, factor), {.type = n.type});
        return n.made(y, [&](int i, int c, int h, int w) {
            return (x(i, c, h, w) - mean[size_t(c)]) * factor[size_t(c)];
        });
    }};
}

Case scaled(std::string name, Types types, bool by_element, bool with_bias, Act act, int opencl_record = 0) {
    return {name, types, [=](Net& n) {
        const Value x = n.input({2, 5, 5, 7});
        // By element there is a factor for each of the 2 * 5 * 5 * 7 = 350 values, otherwise one
        // for each of the 5 channels.
        const Floats factor = n.numbers(by_element ? x.data.size() : 5);
        // Without a bias the list is empty, and the formula below must not index it. Slopes are
        // drawn in every case, though only PReLU makes use of them.
        const Floats bias = n.numbers(with_bias ? factor.size() : 0), slopes = n.numbers(5);
        // The record picks one of the OpenCL kernels for scaling, so that each can be tested by
        // name and not only the one of index 0.
        const Tensor y = scale(n.b, x, factor, bias, act, slopes, op_scale.opencl[size_t(opencl_record)]);
        return n.made(y, [&](int i, int c, int h, int w) {
            // Factors lie in the order item, channel, row, column. Item 1, channel 2, row 3,
            // column 4 is ((5 + 2) * 5 + 3) * 7 + 4 = 270.
            const size_t place = size_t(by_element ? ((i * 5 + c) * 5 + h) * 7 + w : c);
            return activated(x(i, c, h, w) * factor[place] + (with_bias ? bias[place] : 0), act, slopes[size_t(c)]);
        });
    }};
}

Case largest_line(std::string name, size_t lines) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input({2, 5, 3, 7});
        const Floats slopes = n.numbers(5 * lines, {-2, 2}), offsets = n.numbers(5 * lines, {-0.5f, 0.3f});
        return n.made(gman(n.b, x, slopes, offsets), [&](int i, int c, int h, int w) {
            float largest = -INFINITY;
            // The lines of a channel lie next to each other: with three, channel 2 has numbers 6
            // to 8. Starting from minus infinity makes the first line count whatever its value.
            for (size_t k = size_t(c) * lines; k < size_t(c + 1) * lines; ++k)
                largest = std::max(largest, slopes[k] * x(i, c, h, w) + offsets[k]);
            return largest;
        });
    }};
}

// With a second input, a constant of the same shape, and a scalar. Few values, so that some are equal.
template <class Holds> Case compared(std::string name, Relation relation, Holds holds, Shape shape = {2, 5, 3, 7}) {
    return {"compared for " + name, real_types, [=](Net& n) {
        const auto quarters = [&](int stride) {
            return Plain(shape).fill([=](int i, int c, int h, int w, int z) {
                // Gives -0.5, -0.25, 0, 0.25 or 0.5, all exact in halves too, so equality is never
                // blurred by rounding. The two strides agree where h + w is a multiple of 5, and
                // differ elsewhere.
                return (i + c + stride * (h + w) + z) % 5 / 4.0 - 0.5;
            });
        };
        const Value x = n.input(quarters(1)), y = n.input(quarters(2));
        const auto with_y = [&](int i, int c, int h, int w, int z) {
            return holds(x(i, c, h, w, z), y(i, c, h, w, z));
        };
        // The same truth is checked with the second operand as a tensor and then as a constant.
        // The scalar 0.25 is one of the five values, so it also meets equal ones.
        n.also_check(n.moved(compare(n.b, x, relation, y.tensor), with_y));
        n.also_check(n.moved(compare(n.b, x, relation, n.numbers(y.data)), with_y));
        return n.moved(compare(n.b, x, relation, n.numbers(std::vector{0.25f})),
                       [&](int i, int c, int h, int w, int z) { return holds(x(i, c, h, w, z), 0.25f); });
    }};
}

Case gated(std::string name, Types types, Shape of_factors, bool with_addend, Act act, size_t slope_count = 0) {
    return {name, types, [=](Net& n) {
        // Wide enough that a product with an addend can pass 6, which gives ReLU6 something to cut
        // off.
        const Format wide = {.range = Range{-7, 9}};
        const Value factors = n.input(of_factors), x = n.input({2, 5, 3, 33}, wide);
        // Without an addend, x only fills the variable. It is neither put into the options nor
        // read by the formula.
        const Value addend = with_addend ? n.input(x.shape, wide) : x;
        ChannelScaleOptions o = {.act = act, .slopes = n.numbers(slope_count)};
        if (with_addend) o.addend = addend;
        // No slopes means a count of 0, which is tested before the modulo, as a division by 0
        // would follow otherwise.
        return n.made(channel_scale(n.b, factors, x, o), [&](int i, int c, int h, int w) {
            return activated(x(i, c, h, w) * factors(i, c, 0, 0) + (with_addend ? addend(i, c, h, w) : 0), act,
                             slope_count ? o.slopes[size_t(c) % slope_count] : 0);
        });
    }, {no_halves_on_cpu}};
}

Cases combinations() {
    const Types floats_and_bytes = {DataType::f32, DataType::u8};
    // The widths matter: 40 is a multiple of 8, while 33 leaves one element over after whole
    // vectors of 4, 8 or 16.
    const Shape wide = {2, 5, 9, 33}, dense = {2, 5, 9, 40}, volume = {2, 5, 3, 7, 3};
    const auto larger = [](float a, float b) { return std::max(a, b); };
    const auto smaller = [](float a, float b) { return std::min(a, b); };
    // For operations that the CPU has to refuse in every listed type.
    const auto of_gpus = [](Case c) { return refused_by(Backend::cpu, tarn_unsupported, std::move(c)); };
    return {
        combined("sum", real_and_bytes, Combine::sum, whole, whole, std::plus()),
        combined("sum of rows without gaps", real_and_bytes, Combine::sum, dense, dense, std::plus()),
        combined("sum of volumes", floats_and_bytes, Combine::sum, volume, volume, std::plus()),
        combined("product", real_and_bytes, Combine::product, wide, wide, std::multiplies()),
        combined("largest", real_types, Combine::max, whole, whole, larger),
        of_gpus(combined("smallest", real_types, Combine::min, whole, whole, smaller)),
        of_gpus(combined("difference", real_types, Combine::difference, wide, wide, std::minus())),
        of_gpus(combined("difference by channel", real_types, Combine::difference, each, whole, std::minus())),
        combined("product by channel", real_and_bytes, Combine::product, whole, each, std::multiplies()),
        combined("product with fewer channels", real_types, Combine::product, {2, 2, 5, 3}, whole, std::multiplies()),
        combined("product with one factor", real_types, Combine::product, Shape{}, {1, 6, 5, 13}, std::multiplies()),
        only_as_listed(
            combined("quotient", real_types, Combine::quotient, wide, wide, std::divides(), {no_halves_on_cpu})),
        only_as_listed(combined("quotient by channel", real_types, Combine::quotient, whole, each, std::divides(),
                                {no_halves_on_cpu})),
        with_constant("sum with a constant", Combine::sum, std::plus()),
        with_constant("product with a constant", Combine::product, std::multiplies()),
        rectified_sum("rectified sum", real_and_bytes, wide),
        rectified_sum("rectified sum of volumes", floats_and_bytes, volume),
        of_three("sum of three bytes", bytes_only, Combine::sum, wide, wide, std::plus()),
        of_three("sum of three volumes", floats_and_bytes, Combine::sum, volume, volume, std::plus()),
        of_three("product of three", real_and_bytes, Combine::product, whole, each, std::multiplies()),
        {"sum of three", real_types, [=](Net& n) {
             // Two inputs of up to 5 pass 6 together, and two near -4 fall below 0, so ReLU6 cuts
             // at both ends.
             const Format beyond_six = {.range = Range{-4, 5}};
             const Value x = n.input(whole, beyond_six), y = n.input(whole, beyond_six), z = n.input(each);
             return n.made(eltwise(n.b, {x, y, z}, Combine::sum, {.act = Act::relu6}), [&](int i, int c, int h, int w) {
                 return activated(x(i, c, h, w) + y(i, c, h, w) + z(i, c, 0, 0), Act::relu6, 0);
             });
         }, {no_floats_on_vulkan, no_halves_on_vulkan}},
    };
}
}

Cases elements_cases() {
    // The numbers 1 and 2 at the end of two scaled cases are indices into the OpenCL records, so
    // they mean the second and the third.
    Cases all = {
        leaky("PReLU", 5, 33),
        leaky("PReLU with one slope", 1, 7),
        scaled("scaled by channel", real_and_bytes, false, true, Act::none),
        scaled("scaled by channel, without bias, rectified", real_and_bytes, false, false, Act::relu),
        scaled("scaled by channel, with slopes", real_types, false, true, Act::prelu),
        scaled("scaled by element", real_types, true, true, Act::none),
        scaled("scaled by element, without bias", real_types, true, false, Act::none),
        scaled("scaled by the second record, rectified", real_types, false, false, Act::relu, 1),
        scaled("scaled by the third record, with slopes", real_types, false, true, Act::prelu, 2),
        largest_line("one line", 1),
        largest_line("the largest of three lines", 3),
        compared("=", Relation::equal, std::equal_to()),
        compared("≠", Relation::unequal, std::not_equal_to()),
        compared("<", Relation::less, std::less()),
        compared("≤", Relation::at_most, std::less_equal()),
        compared(">", Relation::greater, std::greater()),
        compared("≥, in a volume", Relation::at_least, std::greater_equal(), {2, 5, 3, 7, 3}),
        gated("gated", real_and_bytes, {2, 5, 1, 1}, false, Act::none),
        gated("gated by rows, with an addend", real_and_bytes, {2, 5, 1, 7}, true, Act::none),
        gated("gated, with ReLU6", real_types, {2, 5, 1, 1}, true, Act::relu6),
        gated("gated, with slopes", real_types, {2, 5, 1, 1}, false, Act::prelu, 5),
        gated("gated, with one slope", real_types, {2, 5, 3, 1}, false, Act::prelu, 1),
        normalized("normalized", real_types, {.range = Range{-1, 2}}),
        only_as_listed(normalized("normalized bytes", floats_only, {.type = DataType::u8, .range = Range{0, 255}})),
        {"unnormalized", real_types, [](Net& n) {
             const Value x = n.input({2, 3, 3, 11});
             // Factors stay between 0.5 and 2, as the formula divides by them.
             const Floats mean = n.numbers(3), factor = n.numbers(3, {0.5f, 2});
             return n.made(unnormalize(n.b, x, mean, factor), [&](int i, int c, int h, int w) {
                 return x(i, c, h, w) / factor[size_t(c)] + mean[size_t(c)];
             });
         }},
        {"clamped", real_types, [](Net& n) {
             const Value x = n.input({2, 5, 3, 7});
             // The lower limits end at 0 and the upper ones start at 0.1, so they can't cross.
             // std::clamp is undefined if they do.
             const Floats lower = n.numbers(5, {-0.6f, 0}), upper = n.numbers(5, {0.1f, 0.8f});
             return n.made(clamp(n.b, x, lower, upper), [&](int i, int c, int h, int w) {
                 return std::clamp(x(i, c, h, w), lower[size_t(c)], upper[size_t(c)]);
             });
         }},
        {"dequantised", floats_only, [](Net& n) {
             // The input was rounded to its byte steps when it was made, so the true result is
             // simply x.
             const Value x = n.input({2, 5, 3, 33}, {.type = DataType::u8});
             return n.made(dequantize(n.b, x), [&](int i, int c, int h, int w) { return x(i, c, h, w); });
         }},
        {"cast", floats_only, [](Net& n) {
             // Casting drops the fraction towards 0: -2.7 becomes -2, not -3.
             const Value x = n.input({2, 5, 3, 7}, {.range = Range{-90, 90}});
             return n.made(cast(n.b, x), [&](int i, int c, int h, int w) { return std::trunc(x(i, c, h, w)); });
         }},
        {"kept where equal", real_types, [](Net& n) {
             const Value x = n.input({2, 5, 3, 7});
             const auto same = [](int c, int w) { return (c + w) % 3 == 0; };
             // Adds 1 wherever the two inputs should differ, and leaves x untouched elsewhere. As
             // x is already rounded to the net's type, rounding it again changes nothing, and the
             // equal places stay equal.
             const auto other = [&](int i, int c, int h, int w) { return x(i, c, h, w) + !same(c, w); };
             return n.moved(equal_select(n.b, x, n.input(Plain(x.shape).fill(other))),
                            [&](int i, int c, int h, int w) { return same(c, w) ? x(i, c, h, w) : 0; });
         }, {no_halves_on_cpu}},
    };
    // Both lists are temporaries that last until the loop is over, and their cases are copied to
    // the end of the table.
    for (const Cases& more : {maps(), combinations()}) all.insert(all.end(), more.begin(), more.end());
    return all;
}
