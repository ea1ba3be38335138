#include "ops/normalisation/normalisation.h"

#include <algorithm>
#include <numeric>

#include "../numbers.h"
#include "case.h"

namespace {
// Values lie far apart, and far from 0: without their largest taken off, the exponentials overflow.
Case soft_maximum(std::string name, Dimension axis, int width = 9) {
    return {name, real_and_bytes, [=](Net& n) {
        const Value x = n.input({2, 5, 7, width}, {.range = Range{60, 100}});
        return n.made(softmax(n.b, x, axis), [&](int item, int c, int h, int w) {
            double sum = 0;
            for (int i = 0; i < x.shape[axis]; ++i)
                sum += std::exp(double(x(item, axis == dim_c ? i : c, axis == dim_h ? i : h, axis == dim_w ? i : w)));
            return std::exp(double(x(item, c, h, w))) / sum;
        });
    }};
}

// Few different values, so that the largest comes more than once.
Value with_ties(Net& n, int width) {
    Plain values({2, 5, 3, width});
    values.data = whole_numbers(values.data.size(), 1);
    return n.input(std::move(values));
}

std::vector<double> along(const Plain& x, Dimension axis, int item, int c, int h, int w) {
    std::vector<double> line;
    for (int i = 0; i < x.shape[axis]; ++i) line.push_back(x(item, axis == dim_c ? i : c, h, axis == dim_w ? i : w));
    return line;
}

std::vector<double> plane(const Plain& x, int item, int c) {
    const auto first = x.data.begin() + (item * x.shape.c + c) * x.shape.h * x.shape.w;
    return {first, first + x.shape.h * x.shape.w};
}

double sum(const std::vector<double>& values) { return std::accumulate(values.begin(), values.end(), 0.0); }

double squares(const std::vector<double>& values, double centre) {
    return std::accumulate(values.begin(), values.end(), 0.0,
                           [&](double all, double v) { return all + (v - centre) * (v - centre); });
}

Case place_of_largest(std::string name, Dimension axis, int width, DataType indices) {
    return {name, real_types, [=](Net& n) {
        const Value x = with_ties(n, width);
        return n.moved(argmax(n.b, x, axis, indices), [&](int item, int c, int h, int w) {
            const std::vector<double> line = along(x, axis, item, c, h, w);
            return std::ranges::max_element(line) - line.begin();
        });
    }, {no_halves_on_cpu}};
}

Case reduced(std::string name, Shape in, Reduce kind, std::vector<Dimension> axes) {
    const bool channels = axes[0] == dim_c;
    return {name, !channels && kind == Reduce::mean ? real_and_bytes : real_types, [=](Net& n) {
        const Value x = n.input(in);
        return n.made(reduce(n.b, x, kind, axes), [&](int item, int c, int h, int w) {
            const std::vector<double> all = channels ? along(x, dim_c, item, c, h, w) : plane(x, item, c);
            return kind == Reduce::largest ? std::ranges::max(all) : sum(all) / (kind == Reduce::mean ? double(all.size()) : 1);
        });
    }, {no_halves_on_cpu}};
}

// Bytes cut their mean to a byte, which moves the output by what one step of the input makes of it.
Case instance_normed(std::string name, Shape in, bool affine, Act act, std::optional<Range> range = {}) {
    return {name, affine ? real_types : real_and_bytes, [=](Net& n) {
        const Value x = n.input(in);
        NormOptions o = {.epsilon = 0.01f, .act = act};
        if (affine) o.scales = n.numbers(size_t(in.c), {-5, 5}), o.shifts = n.numbers(size_t(in.c));
        if (act == Act::prelu) o.slopes = n.numbers(size_t(in.c));
        Plain truth(in);
        double least_deviation = INFINITY;
        for (int i = 0; i < in.n * in.c; ++i) {
            const std::vector<double> all = plane(x, i / in.c, i % in.c);
            const double count = double(all.size()), mean = sum(all) / count;
            const double deviation = std::sqrt(squares(all, mean) / count + o.epsilon);
            const auto own = [&](Floats list, float otherwise) { return list.empty() ? otherwise : list[size_t(i % in.c)]; };
            std::ranges::transform(all, truth.data.begin() + i * in.h * in.w, [&](double v) {
                return activated((v - mean) / deviation * own(o.scales, 1) + own(o.shifts, 0), act, own(o.slopes, 0));
            });
            least_deviation = std::min(least_deviation, deviation);
        }
        if (n.type == DataType::u8)
            n.tolerance += float(quantisation(range_of(x.data), n.type).scale / least_deviation /
                                 quantisation(range.value_or(range_of(truth.data)), n.type).scale);
        return n.made(instance_norm(n.b, x, o), std::move(truth), range);
    }};
}

Case unit_length(std::string name, Shape in) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input(in);
        return n.made(lp_normalize(n.b, x, 0.25f), [&](int item, int c, int h, int w) {
            return x(item, c, h, w) / std::sqrt(0.25 + squares(along(x, dim_c, item, c, h, w), 0));
        });
    }};
}

Value shares_of_the_strong(Net& n) {
    constexpr float threshold = 0.4f, epsilon = 0.125f;       // no share of these whole numbers lies near the threshold
    Plain values({2, 5, 3, 33});
    const Value x = n.input(values.fill([](int item, int c, int h, int w) { return 1 + (item + c * w + 2 * h) % 7; }));
    return n.made(max_sum_norm(n.b, x, threshold, epsilon), [&](int item, int c, int h, int w) {
        std::vector<double> shares = along(x, dim_c, item, c, h, w);
        const double largest = std::ranges::max(shares) + epsilon;
        for (double& share : shares) share = share / largest > threshold ? share / largest : 0;
        return shares[size_t(c)] / (sum(shares) + epsilon);
    });
}

Value mask_of_largest(Net& n) {
    const Value x = with_ties(n, 33);
    return n.moved(max_mask(n.b, x), [&](int item, int c, int h, int w) {
        return x(item, c, h, w) == std::ranges::max(along(x, dim_c, item, c, h, w));
    });
}
}

Cases normalisation_cases() {
    return {
        soft_maximum("softmax of channels", dim_c),
        soft_maximum("softmax of rows", dim_h),
        soft_maximum("softmax of columns", dim_w),
        soft_maximum("softmax of many columns", dim_w, 133),
        soft_maximum("softmax of one column", dim_w, 1),
        soft_maximum("softmax of long rows", dim_w, 521),
        soft_maximum("softmax of the channels of wide planes", dim_c, 521),
        place_of_largest("argmax of channels", dim_c, 33, DataType::f32),
        place_of_largest("argmax of channels, as integers", dim_c, 1, DataType::i32),
        place_of_largest("argmax of columns", dim_w, 7, DataType::f32),
        place_of_largest("argmax of columns, as integers", dim_w, 33, DataType::i32),
        reduced("mean of channels", {2, 5, 3, 7}, Reduce::mean, {dim_c}),
        reduced("sum of channels", {2, 5, 17, 33}, Reduce::sum, {dim_c}),
        reduced("largest of channels", {2, 5, 3, 1}, Reduce::largest, {dim_c}),
        reduced("mean of planes", {2, 5, 3, 7}, Reduce::mean, {dim_h, dim_w}),
        reduced("sum of planes", {2, 5, 65, 33}, Reduce::sum, {dim_h, dim_w}),
        instance_normed("instance norm", {2, 5, 3, 7}, false, Act::none),
        instance_normed("instance norm, clipped", {2, 5, 9, 33}, false, Act::relu, Range{0, 1.25f}),
        instance_normed("instance norm, scaled", {2, 5, 7, 1}, true, Act::relu6),
        instance_normed("instance norm, with slopes", {2, 5, 3, 33}, true, Act::prelu),
        unit_length("unit length", {2, 5, 3, 33}),
        unit_length("unit length of one channel", {2, 1, 3, 1}),
        {"shares of the strong", real_types, shares_of_the_strong, {no_halves_on_cpu}},
        {"mask of the largest", real_and_bytes, mask_of_largest, {no_halves_on_cpu}},
    };
}
