#include "ops/elements/elements.h"

#include <algorithm>
#include <cmath>

#include "case.h"

namespace {
// A second input of one sample for each channel, or of fewer channels, serves all that it stands for.
template <class With> Case combined(std::string name, Combine operation, Shape first, Shape second, With with) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input(first), y = n.input(second, {.range = Range{0.25f, 1}});
        const Tensor result = eltwise(n.b, {x, y}, operation);
        const int channels = n.b.shape(result).c;
        return n.made(result, [&](int i, int c, int h, int w) {
            return with(x(i, c * first.c / channels, h % first.h, w % first.w),
                        y(i, c * second.c / channels, h % second.h, w % second.w));
        });
    }, {no_halves_on_cpu}};
}

template <class With> Case with_constant(std::string name, Combine operation, With with) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input({2, 3, 5, 3});
        const Floats constant = n.numbers(3);
        return n.made(eltwise(n.b, {x}, operation, {.constant = constant}),
                      [&](int i, int c, int h, int w) { return with(x(i, c, h, w), constant[size_t(c)]); });
    }, {no_halves_on_cpu}};
}

template <class With> Case mapped(std::string name, Tensor (*call)(NetBuilder&, Tensor), Range range, With with) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input({2, 3, 5, 7}, {.range = range});
        return n.made(call(n.b, x), [&](int i, int c, int h, int w) { return with(x(i, c, h, w)); });
    }, {no_halves_on_cpu}};
}

float logistic(float x) { return float(1 / (1 + std::exp(-double(x)))); }
}

Cases elements_cases() {
    const Shape whole = {2, 6, 5, 3}, each = {2, 6, 1, 1};
    return {
        combined("sum", Combine::sum, whole, whole, std::plus()),
        combined("largest", Combine::max, whole, whole, [](float a, float b) { return std::max(a, b); }),
        combined("product with a factor for each channel", Combine::product, whole, each, std::multiplies()),
        combined("product with fewer channels", Combine::product, {2, 2, 5, 3}, whole, std::multiplies()),
        combined("product with one factor", Combine::product, {1, 1, 1, 1}, {1, 6, 5, 13}, std::multiplies()),
        combined("quotient", Combine::quotient, whole, each, std::divides()),
        refused_by(Backend::opencl, tarn_unsupported, with_constant("sum with a constant", Combine::sum, std::plus())),
        refused_by(Backend::opencl, tarn_unsupported,
            with_constant("product with a constant", Combine::product, std::multiplies())),
        mapped("sigmoid", sigmoid, {-6, 6}, logistic),
        mapped("sigmoid far from 0", sigmoid, {-200, 200}, logistic),
        mapped("hard swish", hardswish, {-5, 5}, [](float x) { return x * std::clamp(x + 3, 0.0f, 6.0f) / 6; }),
        {"sum of three", real_types, [=](Net& n) {
             const Format wide = {.range = Range{-4, 5}};
             const Value x = n.input(whole, wide), y = n.input(whole, wide), z = n.input(each);
             return n.made(eltwise(n.b, {x, y, z}, Combine::sum, {.act = Act::relu6}), [&](int i, int c, int h, int w) {
                 return activated(x(i, c, h, w) + y(i, c, h, w) + z(i, c, 0, 0), Act::relu6, 0);
             });
         }, {no_halves_on_cpu, no_floats_on_vulkan, no_halves_on_vulkan}},
        {"scaled by channel", real_types, [](Net& n) {
             const Value x = n.input({2, 3, 5, 3});
             const Floats factor = n.numbers(3), bias = n.numbers(3), slopes = n.numbers(3);
             return n.made(scale(n.b, x, factor, bias, Act::prelu, slopes), [&](int i, size_t c, int h, int w) {
                 return activated(x(i, int(c), h, w) * factor[c] + bias[c], Act::prelu, slopes[c]);
             });
         }, {no_halves_on_cpu}},
        {"scaled by element", real_types, [](Net& n) {
             const Value x = n.input({2, 3, 5, 3});
             const Floats factor = n.numbers(90), bias = n.numbers(90);
             return n.made(scale(n.b, x, factor, bias), [&](int i, int c, int h, int w) {
                 const size_t place = size_t(((i * 3 + c) * 5 + h) * 3 + w);
                 return x(i, c, h, w) * factor[place] + bias[place];
             });
         }, {no_halves_on_cpu}},
    };
}
