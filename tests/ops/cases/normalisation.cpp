/*
 * Builds the test cases for softmax, the indices and values of extremes, reductions and the norms,
 * and returns them as one list from normalisation_cases. A case's function draws its input from a
 * Net, applies the operator through n.b, and hands the result to made or moved with the expected
 * values. Those are worked out the long way, in double, from the same input: along and plane
 * gather the elements one output depends on, while Normed serves instance, group and layer norm,
 * which differ in the run of elements that shares a mean. Some helpers also derive which backends
 * must refuse the case, and with what status.
 */
#include "ops/normalisation/normalisation.h"

#include <algorithm>
#include <numeric>

#include "../numbers.h"
#include "case.h"

namespace {
// Values lie far apart, and far from 0: without their largest taken off, the exponentials overflow.
Case soft_maximum(std::string name, Dimension axis, int width = 9) {
    // The expected value needs no such care, because it is computed in double: e^100 is about
    // 2.7e43, past the largest f32 of about 3.4e38 but far inside the range of a double.
    return {name, real_and_bytes, [=](Net& n) {
        const Value x = n.input({2, 5, 7, width}, {.range = Range{60, 100}});
        return n.made(softmax(n.b, x, axis), [&](int item, int c, int h, int w) {
            double sum = 0;
            // i takes the place of the coordinate on the chosen axis while the other two stay, so
            // the sum runs over the line through this very element.
            for (int i = 0; i < x.shape[axis]; ++i)
                sum += std::exp(double(x(item, axis == dim_c ? i : c, axis == dim_h ? i : h, axis == dim_w ? i : w)));
            return std::exp(double(x(item, c, h, w))) / sum;
        });
    }};
}

// Few different values, so that the largest comes more than once. As a sum of several draws it comes later.
Value with_ties(Net& n, Shape shape, unsigned draws = 1) {
    Plain values(shape);
    // Each draw has its own seed and is added to the ones before. The seeds start at 1 on every
    // call, so the same shape and number of draws give the same values again.
    for (unsigned seed = 1; seed <= draws; ++seed)
        std::ranges::transform(values.data, whole_numbers(values.data.size(), seed), values.data.begin(), std::plus{});
    return n.input(std::move(values));
}

// The coordinate passed for the axis itself is ignored, so callers may pass anything there. Only
// channels, rows and columns can be walked; z stays fixed.
std::vector<double> along(const Plain& x, Dimension axis, int item, int c, int h, int w, int z = 0) {
    std::vector<double> line;
    for (int i = 0; i < x.shape[axis]; ++i)
        line.push_back(x(item, axis == dim_c ? i : c, axis == dim_h ? i : h, axis == dim_w ? i : w, z));
    return line;
}

// All places of a channel.
std::vector<double> plane(const Plain& x, int item, int c) {
    const int places = x.shape.d * x.shape.h * x.shape.w;
    // Relies on an item's channels following each other in the data, each with all its places
    // together. For {2, 3, 11, 7, 3} a channel has 231 places, so channel 2 of item 1 starts at (1
    // * 3 + 2) * 231 = 1155.
    const auto first = x.data.begin() + (item * x.shape.c + c) * places;
    return {first, first + places};
}

// The start must be 0.0 and not 0: accumulate adds in the type of its start, and an int would drop
// the fractions at each step.
double sum(const std::vector<double>& values) { return std::accumulate(values.begin(), values.end(), 0.0); }

// The bare sum of squared distances, not divided by the count. Normed passes the mean as centre
// and divides by itself; unit_length passes 0 to get plain squares.
double squares(const std::vector<double>& values, double centre) {
    return std::accumulate(values.begin(), values.end(), 0.0,
                           [&](double all, double v) { return all + (v - centre) * (v - centre); });
}

Case not_on_cpu(int status, Case c) { return refused_by(Backend::cpu, status, std::move(c)); }

// The first of equals. Without a type, the indices have the net's.
Case place_of(std::string name, Reduce extreme, Dimension axis, Shape in, DataType indices = DataType::none) {
    // Over all places the input is a sum of three draws, so that the extreme tends not to sit
    // among the very first elements, where a wrong index could go unnoticed.
    Case c = {name, real_types, [=](Net& n) {
        const Value x = with_ties(n, in, axis == all_places ? 3 : 1);
        const bool largest = extreme == Reduce::largest;
        const Tensor y = (largest ? argmax : argmin)(n.b, x, axis, indices == DataType::none ? n.type : indices);
        return n.moved(y, [&](int item, int c, int h, int w, int z) {
            const std::vector<double> line = axis == all_places ? plane(x, item, c) : along(x, axis, item, c, h, w, z);
            // Both max_element and min_element return the first of equal extremes, which is what
            // settles ties here.
            const auto i = (largest ? std::ranges::max_element(line) : std::ranges::min_element(line)) - line.begin();
            // Over all places the output's three columns hold slice, row and column, taken apart
            // from the flat index. With 11 rows and 7 columns, i = 100 gives 100 / 7 / 11 = 1, 100
            // / 7 % 11 = 3 and 100 % 7 = 2, and back again 1 * 77 + 3 * 7 + 2 = 100.
            return axis != all_places ? i : w == 0 ? i / in.w / in.h : w == 1 ? i / in.w % in.h : i % in.w;
        });
    }, {no_halves_on_cpu}};
    // Vulkan is expected to take just two pairings, the largest along columns and the smallest
    // along channels. The other pairings, all places among them, get a refusal. OpenCL's refusal
    // of dim_w is added on top, so the argmin of columns carries both.
    if (axis != (extreme == Reduce::largest ? dim_w : dim_c)) c = refused_by(Backend::vulkan, tarn_unsupported, c);
    if (axis == dim_w) return refused_by(Backend::opencl, tarn_bad_argument, c);
    return axis == all_places ? not_on_cpu(tarn_unsupported, c) : c;
}

// Values in falling order, then their indices, the lower of equals first.
Case largest_of_columns(std::string name, Shape in, int k, DataType indices) {
    return {name, real_types, [=](Net& n) {
        const Value x = with_ties(n, in, 3);
        // top_k gives two tensors, the values in y[0] and their indices in y[1]. Despite the name
        // of this helper, the ranking runs along dim_h, so k must not exceed the height: the
        // expected order has just that many entries.
        const std::vector<Tensor> y = top_k(n.b, x, k, dim_h, indices);
        const auto index = [&](int item, int c, int rank, int w, int z) {
            std::vector<std::pair<double, int>> order;
            // Negated values let an ascending sort put the largest first, and the position in the
            // pair settles ties for the lower index. 2, 5, 5 become (-2, 0), (-5, 1), (-5, 2) and
            // sort to the positions 1, 2, 0. order.size() is read before the pair goes in, so it
            // is the value's own position.
            for (const double value : along(x, dim_h, item, c, 0, w, z)) order.emplace_back(-value, int(order.size()));
            std::ranges::sort(order);
            return order[size_t(rank)].second;
        };
        // The indices are an additional check beside the returned one. The values are looked up
        // through the same index function, so both outputs are held to one order.
        n.also_check(n.moved(y[1], index));
        return n.moved(y[0], [&](int item, int c, int rank, int w, int z) {
            return x(item, c, index(item, c, rank, w, z), w, z);
        });
    }};
}

Case reduced(std::string name, Shape in, Reduce kind, std::vector<Dimension> axes) {
    // Two axes stand for the whole plane whatever they are, since only their number is looked at
    // here and in choosing the elements. Pass no pair but dim_h and dim_w. For a volume, plane
    // would take in the slices too.
    const bool planes = axes.size() == 2;
    Case c = {name, planes && kind == Reduce::mean ? real_and_bytes : real_types, [=](Net& n) {
        const Value x = n.input(in);
        return n.made(reduce(n.b, x, kind, axes), [&](int item, int c, int h, int w, int z) {
            const std::vector<double> all = planes ? plane(x, item, c) : along(x, axes[0], item, c, h, w, z);
            if (kind == Reduce::mean) return sum(all) / double(all.size());
            if (kind == Reduce::sum) return sum(all);
            return kind == Reduce::largest ? std::ranges::max(all) : std::ranges::min(all);
        });
    }, {no_halves_on_cpu}};
    // The comparison leans on the order in which Reduce declares its kinds: for planes the CPU is
    // expected to take those up to sum. Along one axis it takes channels alone, and not their
    // smallest. A kind added to Reduce before sum would change what is expected here.
    const bool on_cpu = planes ? kind <= Reduce::sum : axes[0] == dim_c && kind != Reduce::smallest;
    for (const DataType type : {DataType::f16, DataType::u8})
        c.refusals.push_back({Backend::vulkan, type, tarn_bad_argument});
    if (!on_cpu) c.refusals.push_back({Backend::cpu, DataType::f32, tarn_bad_argument});
    return c;
}

NormOptions norm_options(Net& n, int channels, bool affine, Act act) {
    NormOptions o = {.epsilon = 0.01f, .act = act};
    // Scales from -5 to 5 include negative ones, which turn the order of the values around before
    // the activation. Lists that are not filled stay empty, and Normed reads an empty list as
    // scale 1, shift 0 and slope 0.
    if (affine) o.scales = n.numbers(size_t(channels), {-5, 5}), o.shifts = n.numbers(size_t(channels));
    if (act == Act::prelu) o.slopes = n.numbers(size_t(channels));
    return o;
}

// (x − mean) / √(variance + epsilon) over runs of so many elements, scaled and shifted; times and plus; activated.
struct Normed {
    // The elements of a run must be neighbours in the data, and run must divide the number of
    // elements, or the last run would read past the end. Pass times and plus together: plus is
    // read whenever times is given.
    Normed(const Plain& x, size_t run, const NormOptions& o, const Plain* times = nullptr, const Plain* plus = nullptr)
        : values(x.shape) {
        for (size_t first = 0; first < x.data.size(); first += run) {
            const std::vector<double> all(&x.data[first], &x.data[first] + run);
            // The variance divides by run, not by run - 1, and epsilon goes under the root. For 1
            // and 3 with epsilon 0.01 the mean is 2, the variance 1 and the deviation √1.01, about
            // 1.005, so the results are about -0.995 and 0.995.
            const double mean = sum(all) / double(run),
                         deviation = std::sqrt(squares(all, mean) / double(run) + o.epsilon);
            least_deviation = std::min(least_deviation, deviation);
            for (size_t i = first; i < first + run; ++i) {
                // A run may span several channels, yet scales, shifts and slopes belong to one, so
                // the channel comes from the flat index. For {2, 6, 3, 7} a channel has 21 places:
                // i = 150 gives 150 / 21 = 7, and 7 % 6 = 1, channel 1 of the second item.
                const size_t c = i / size_t(x.shape.d * x.shape.h * x.shape.w) % size_t(x.shape.c);
                const auto own = [&](Floats list, float otherwise) { return list.empty() ? otherwise : list[c]; };
                double v = (x.data[i] - mean) / deviation * own(o.scales, 1) + own(o.shifts, 0);
                // After the own scale and shift and before the activation; another order would
                // give other results, as with relu6, which cuts at 6.
                if (times) v = v * times->data[i] + plus->data[i];
                values.data[i] = float(activated(v, o.act, own(o.slopes, 0)));
            }
        }
    }
    // The order of these two fields matters: instance_normed unpacks them by position, the values
    // first.
    Plain values;
    double least_deviation = INFINITY;
};

// Bytes cut their mean to a byte, which moves the output by what one step of the input makes of it.
Case instance_normed(std::string name, Shape in, bool affine, Act act, std::optional<Range> range = {}) {
    return {name, affine ? real_types : real_and_bytes, [=](Net& n) {
        const Value x = n.input(in);
        const NormOptions o = norm_options(n, in.c, affine, act);
        auto [truth, least_deviation] = Normed(x, size_t(in.h * in.w), o);
        // How far an input step can move the output, counted in output steps. The smallest
        // deviation magnifies it most. With an input scale of 0.02, a deviation of 0.5 and an
        // output scale of 0.01 this adds 0.02 / 0.5 / 0.01 = 4. It has to come before truth is
        // moved away below, since without a given range the output's scale is taken from truth.
        if (n.type == DataType::u8)
            n.tolerance += float(quantisation(range_of(x.data), n.type).scale / least_deviation /
                                 quantisation(range.value_or(range_of(truth.data)), n.type).scale);
        return n.made(instance_norm(n.b, x, o), std::move(truth), range);
    }};
}

Value far_from_zero(Net& n) {
    // The variance is at most 1 here while the squares lie near 1,000,000, where neighbouring f32
    // are 0.0625 apart, so a variance taken as a difference of squares loses most of its digits.
    // Halves near 1000 are 0.5 apart; the case is listed for f32 alone.
    const Value x = n.input({2, 3, 25, 44}, {.range = Range{999, 1001}});
    n.tolerance = 50;                 // on OpenCL, less than 0.01
    return n.made(instance_norm(n.b, x), Normed(x, 25 * 44, {}).values);
}

Case normed_times_plus(std::string name, Shape in, bool affine, Act act) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input(in), times = n.input(in), plus = n.input(in);
        const NormOptions o = norm_options(n, in.c, affine, act);
        // Mean and deviation come from x alone, over all slices of a channel; times and plus are
        // applied element by element.
        return n.made(instance_norm_mad(n.b, x, times, plus, o),
                      Normed(x, size_t(in.d * in.h * in.w), o, &times, &plus).values);
    }};
}

Case group_normed(std::string name, Shape in, int groups, bool affine, Act act) {
    const Case c = {name, real_types, [=](Net& n) {
        const Value x = n.input(in);
        const NormOptions o = norm_options(n, in.c, affine, act);
        // A run is one group of one item. {2, 10, 9, 13} in 2 groups has 2340 / 4 = 585 elements
        // to a run, five channels of 117 places.
        return n.made(group_norm(n.b, x, groups, o), Normed(x, in.elements() / size_t(in.n * groups), o).values);
    }};
    // Vulkan is expected to refuse unless the channels of a group are a multiple of 4: 6 channels
    // in 3 groups make 2 and are refused, 20 in 5 make 4 and are not.
    return in.c / groups % 4 ? refused_by(Backend::vulkan, tarn_no_backend, c) : c;
}

Case layer_normed(std::string name, Shape in, NormOver over, bool affine, Act act) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input(in);
        const NormOptions o = norm_options(n, in.c, affine, act);
        // Over rows the width is the run, since columns lie next to each other in the data;
        // otherwise a run is a whole item with its channels and slices. Scales and shifts go by
        // channel in both.
        const size_t run = over == NormOver::row ? size_t(in.w) : in.elements() / size_t(in.n);
        return n.made(layer_norm(n.b, x, over, o), Normed(x, run, o).values);
    }};
}

Case unit_length(std::string name, Shape in) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input(in);
        return n.made(lp_normalize(n.b, x, 0.25f), [&](int item, int c, int h, int w) {
            // The 0.25 is added under the root, so a line of zeros gives 0 and no division by 0.
            // With one channel, 1 becomes 1 / √1.25, about 0.894, and not 1.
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
        // Epsilon counts twice, in the largest and in the final sum. Item 0, row 0, column 1 holds
        // 1 to 5 over its channels: divided by 5.125 they give 0.195, 0.39, 0.585, 0.78 and 0.976.
        // The first two fall to 0, the rest sum to 2.341, and the last channel ends as 0.976 /
        // 2.466, about 0.396.
        for (double& share : shares) share = share / largest > threshold ? share / largest : 0;
        return shares[size_t(c)] / (sum(shares) + epsilon);
    });
}

Value mask_of_largest(Net& n) {
    const Value x = with_ties(n, {2, 5, 3, 33});
    return n.moved(max_mask(n.b, x), [&](int item, int c, int h, int w) {
        // Every channel that equals the largest gets 1, not just the first, unlike in place_of.
        return x(item, c, h, w) == std::ranges::max(along(x, dim_c, item, c, h, w));
    });
}
}

Cases normalisation_cases() {
    using enum Reduce;
    // Helpers derive the expected refusals from axis, kind and group size, so a new row in the
    // table needs none spelled out. Rows that give place_of no index type get indices in the net's
    // own type.
    Cases all = {
        soft_maximum("softmax of channels", dim_c),
        soft_maximum("softmax of rows", dim_h),
        soft_maximum("softmax of columns", dim_w),
        soft_maximum("softmax of many columns", dim_w, 133),
        soft_maximum("softmax of one column", dim_w, 1),
        soft_maximum("softmax of long rows", dim_w, 521),
        soft_maximum("softmax of the channels of wide planes", dim_c, 521),
        place_of("argmax of channels", largest, dim_c, {2, 5, 3, 33}, DataType::f32),
        place_of("argmax of channels, as integers", largest, dim_c, {2, 5, 3, 1}, DataType::i32),
        place_of("argmax of columns", largest, dim_w, {2, 5, 3, 7}, DataType::f32),
        place_of("argmax of columns, as integers", largest, dim_w, {2, 5, 3, 33}, DataType::i32),
        place_of("argmin of channels", smallest, dim_c, {2, 5, 3, 33}),
        place_of("argmin of a volume's channels, as integers", smallest, dim_c, {2, 5, 3, 7, 3}, DataType::i32),
        place_of("argmax of columns, in the net's type", largest, dim_w, {2, 5, 3, 7}),
        place_of("argmin of channels, as floats", smallest, dim_c, {2, 5, 3, 7}, DataType::f32),
        place_of("argmin of columns", smallest, dim_w, {2, 5, 3, 7}),
        place_of("argmin of places", smallest, all_places, {2, 3, 11, 7, 3}, DataType::i32),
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
        {"instance norm far from 0", {DataType::f32}, far_from_zero},
        normed_times_plus("norm, times, plus", {2, 5, 3, 7}, false, Act::none),
        normed_times_plus("norm, times, plus, with slopes", {2, 5, 9, 13}, true, Act::prelu),
        normed_times_plus("norm, times, plus of a volume", {2, 3, 3, 5, 3}, true, Act::relu6),
        group_normed("group norm", {2, 6, 3, 7}, 3, false, Act::none),
        group_normed("group norm, with slopes", {2, 10, 9, 13}, 2, true, Act::prelu),
        group_normed("group norm of single channels", {2, 5, 3, 1}, 5, false, Act::prelu),
        group_normed("group norm of a volume", {2, 6, 3, 5, 3}, 2, true, Act::relu6),
        group_normed("group norm of whole blocks", {2, 20, 3, 7}, 5, true, Act::prelu),
        group_normed("group norm of a volume's blocks", {2, 16, 3, 5, 3}, 2, false, Act::none),
        layer_normed("layer norm of rows", {2, 5, 3, 7}, NormOver::row, false, Act::none),
        layer_normed("layer norm of rows, with slopes", {2, 5, 9, 33}, NormOver::row, true, Act::prelu),
        layer_normed("layer norm of a volume's rows", {2, 3, 5, 6, 3}, NormOver::row, true, Act::relu),
        layer_normed("layer norm of items", {2, 5, 9, 13}, NormOver::item, true, Act::relu6),
        layer_normed("layer norm of volumes", {2, 3, 3, 5, 3}, NormOver::item, false, Act::none),
        largest_of_columns("top 3", {2, 3, 7, 5, 3}, 3, DataType::f32),
        largest_of_columns("top 1 of 1", {2, 3, 1, 5}, 1, DataType::f16),
        largest_of_columns("all, sorted", {2, 1, 93, 1}, 93, DataType::i32),
        largest_of_columns("top 4 of many", {1, 1, 1100, 2}, 4, DataType::i32),
    };
    // Fewer elements than a work item takes, and more than a work group.
    for (const int count : {1, 7, 93, 1100}) {
        // The count goes into the name to keep the cases of each pass apart.
        const std::string of = " of " + std::to_string(count);
        all.push_back(reduced("mean of rows" + of, {2, 2, 3, count}, mean, {dim_w}));
        // The count is the height here and the width in the next case, so that planes are long in
        // either direction. With a count of 1 the result is the single element itself.
        all.push_back(reduced("mean of planes" + of, {2, 2, count, 1}, mean, {dim_h, dim_w}));
        all.push_back(reduced("largest of planes" + of, {2, 2, 1, count}, largest, {dim_h, dim_w}));
        all.push_back(reduced("smallest of channels" + of, {2, count, 1, 3}, smallest, {dim_c}));
        // The index type is the net's. The largest row index is 1099, which a half still holds
        // exactly, as it does whole numbers up to 2048.
        all.push_back(place_of("argmax of places" + of, largest, all_places, {2, 2, count, 1}));
    }
    return all;
}
