/*
 * Checks matrix products, inner products, inverses and LSTMs against plain reference loops. Each
 * helper returns a case whose function draws inputs and constants from the Net, builds the
 * operator and hands its tensor back with the expected values, given either as a function of the
 * output place or as a filled Plain. The reference sums run in double, so they add little rounding
 * of their own. The list at the end picks the shapes, activations and expected refusals.
 */
#include "ops/matrix/matrix.h"

#include "case.h"

namespace {
// The operand that goes to matmul as a ConstantMatrix rather than as an input of the net.
enum class Stored { neither, left, right };

// With a right constant, a left operand of single samples is a row for each item.
Case product(std::string name, Shape left, Shape right, Stored stored, Act act = Act::none) {
    return {name, real_types, [=](Net& n) {
        // A constant gets numbers without becoming an input, so its Value has data but an empty
        // second member, and matmul is given just the data and the shape.
        const auto operand = [&](Shape shape, bool constant) {
            if (!constant) return n.input(shape);
            Value x = {Plain(shape), {}};
            std::ranges::copy(n.numbers(shape.elements()), x.data.begin());
            return x;
        };
        const Value a = operand(left, stored == Stored::left), b = operand(right, stored == Stored::right);
        // The channels then act as the columns of the row: {2, 33, 1, 1} times {1, 1, 33, 7} sums
        // over 33 channels and leaves one channel, hence the single slope below.
        const bool rows = stored == Stored::right && left.h * left.w == 1;
        MatMulOptions o = {act};
        if (act == Act::prelu) o.slopes = n.numbers(size_t(rows ? 1 : std::max(left.c, right.c)));
        const Tensor y = stored == Stored::left    ? matmul(n.b, ConstantMatrix{a.data, left}, b, o)
                         : stored == Stored::right ? matmul(n.b, a, ConstantMatrix{b.data, right}, o)
                                                   : matmul(n.b, a, b, o);
        // The remainders repeat an operand that has one item or one channel: in a right operand of
        // {1, 1, 7, 5}, item 1 and channel 4 both read index 0.
        return n.made(y, [&](int item, int c, int h, int w) {
            double sum = 0;
            for (int k = 0; k < right.h; ++k)
                sum += double{rows ? a(item, k, 0, 0) : a(item % left.n, c % left.c, h, k)} *
                       b(item % right.n, c % right.c, k, w);
            return activated(sum, act, o.slopes.empty() ? 0 : o.slopes[size_t(c)]);
        });
    }};
}

Case weighted(std::string name, Shape in, int outputs, InnerProductOptions options, bool biased = true,
              std::optional<Range> range = {}) {
    const bool takes_bytes = options.act == Act::none || range;
    Case c = {name, takes_bytes ? real_and_bytes : real_types, [=](Net& n) {
        const Value x = n.input(in);
        InnerProductOptions o = options;
        // How many numbers feed one output: for {2, 5, 3, 7} it is 7 with per_row, else 5 · 3 · 7
        // = 105.
        const size_t depth = size_t(o.per_row ? in.w : in.c * in.h * in.w), count = size_t(outputs);
        const Floats weights = n.numbers(count * depth, {-0.6f, 1}), bias = biased ? n.numbers(count) : Floats{};
        if (o.act == Act::prelu) o.slopes = n.numbers(size_t(o.per_row ? in.c : outputs / (o.plane.h * o.plane.w)));
        const Tensor y = inner_product(n.b, x, o, weights, bias);
        Plain truth(n.b.shape(y));
        // Output i belongs to input vector i / count and weight row i % count. With 9 outputs of
        // depth 105, i = 11 reads weights from 210 on and data from 105 on.
        for (size_t i = 0; i < truth.data.size(); ++i) {
            double sum = biased ? bias[i % count] : 0;
            for (size_t k = 0; k < depth; ++k)
                sum += double{weights[i % count * depth + k]} * x.data[i / count * depth + k];
            // Elements lie plane by plane: with five channels of 2 x 3, element 45 is in plane 7,
            // which is channel 2 of item 1.
            const size_t channel = i / size_t(truth.shape.h * truth.shape.w) % size_t(truth.shape.c);
            truth.data[i] = float(activated(sum, o.act, o.slopes.empty() ? 0 : o.slopes[channel]));
        }
        return n.made(y, std::move(truth), range);
    }};
    if (options.per_row) c.refusals = {{Backend::cpu, DataType::u8, tarn_unsupported}};
    return c;
}

// A known inverse: rows of a reflection I − 2 · v · vᵀ / |v|², which undoes itself, doubled and moved down by one.
Case inverted(std::string name, int size) {
    return {name, real_types, [=](Net& n) {
        const Floats v = n.numbers(size_t(2 * 3 * size));
        const auto reflection = [&](int item, int c, int y, int x) {
            const Floats own = v.subspan(size_t((item * 3 + c) * size), size_t(size));
            double squares = 0;
            for (const double each : own) squares += each * each;
            return (x == y) - 2.0 * own[size_t(y)] * own[size_t(x)] / squares;
        };
        Plain matrices({2, 3, size, size});
        // Row y holds row y + 1 of the reflection, so the inverse has its columns moved likewise
        // and its values halved. A reflection is symmetric, so without the move a transposed
        // result would match too. With one element, the input is -2 and the inverse -0.5.
        const Value in = n.input(matrices.fill([&](int item, int c, int y, int x) {
            return 2 * reflection(item, c, (y + 1) % size, x);
        }));
        return n.made(inverse(n.b, in), [&](int item, int c, int y, int x) {
            return reflection(item, c, y, (x + 1) % size) / 2;
        });
    }};
}

// Gates in the order input, forget, cell, output. Output and cell start at 0.
Case recurrent(std::string name, int times, int inputs, int units, float bias_range = 1) {
    return {name, real_types, [=](Net& n) {
        const Value x = n.input({2, 1, times, inputs});
        const size_t rows = size_t(4 * units);
        const Floats of_input = n.numbers(rows * size_t(inputs)),
                     of_output = n.numbers(rows * size_t(units), {-0.4f, 0.4f});
        const Floats bias = n.numbers(rows, {-bias_range, bias_range});
        Plain y({2, 1, times, units}), cells({2, 1, 1, units});
        // Relies on fill taking the steps in rising order and storing each result at once, since
        // step t reads the outputs of step t - 1 from y and overwrites the state in cells.
        y.fill([&](int item, int, int t, int u) {
            const auto gate = [&](int which) {
                // Each weight row serves one unit of one gate: with 9 units, unit 4 of gate 2 has
                // row 22.
                const int row = which * units + u;
                double sum = bias[size_t(row)];
                for (int i = 0; i < inputs; ++i) sum += double{of_input[size_t(row * inputs + i)]} * x(item, 0, t, i);
                for (int i = 0; i < units && t > 0; ++i)
                    sum += double{of_output[size_t(row * units + i)]} * y(item, 0, t - 1, i);
                return which == 2 ? std::tanh(sum) : 1 / (1 + std::exp(-sum));
            };
            float& cell = cells(item, 0, 0, u);
            cell = float(gate(1) * cell + gate(0) * gate(2));
            return gate(3) * std::tanh(cell);
        });
        return n.made(lstm(n.b, x, of_input, of_output, bias), std::move(y));
    }};
}
}

Cases matrix_cases() {
    using enum Stored;
    // In the saturated case, biases of up to 200 either way can push gates to almost exactly 0 or
    // 1. The reference copes because e to the power of 200 fits a double, though not a float.
    return {
        product("product", {2, 5, 3, 7}, {2, 5, 7, 33}, neither),
        product("product with a column", {2, 5, 9, 33}, {2, 5, 33, 1}, neither, Act::relu),
        product("product with one matrix for all", {2, 5, 3, 7}, {1, 1, 7, 5}, neither, Act::prelu),
        product("constant times input", {1, 1, 6, 7}, {2, 5, 7, 33}, left, Act::relu6),
        product("constants times input", {1, 5, 1, 3}, {2, 5, 3, 7}, left),
        product("input times constant", {2, 1, 5, 33}, {1, 1, 33, 7}, right),
        refused_by(Backend::opencl, tarn_bad_argument,
                   product("items times constant", {2, 33, 1, 1}, {1, 1, 33, 7}, right, Act::prelu)),
        product("input times constant, with slopes", {2, 1, 5, 3}, {1, 1, 3, 7}, right, Act::prelu),
        inverted("inverse of one element", 1),
        inverted("inverse of 3 x 3", 3),
        inverted("inverse of 13 x 13", 13),
        recurrent("LSTM", 7, 5, 9),
        recurrent("LSTM of one step", 1, 13, 1),
        recurrent("LSTM, saturated", 3, 4, 13, 200),
        weighted("inner product of one item", {1, 5, 3, 7}, 9, {}),
        weighted("inner product of two items", {2, 5, 1, 1}, 33, {.act = Act::prelu}, false),
        weighted("inner product of many items", {9, 5, 3, 7}, 7, {.act = Act::relu6}),
        weighted("inner product into planes", {5, 2, 2, 33}, 30, {.plane = {2, 3}}),
        weighted("inner product, clipped", {2, 5, 3, 7}, 9, {.act = Act::relu}, true, Range{0, 2}),
        weighted("inner product of a single row", {2, 1, 1, 7}, 5, {}),
        weighted("inner product of each row", {2, 5, 3, 7}, 33, {.per_row = true}),
        weighted("inner product of two rows", {1, 2, 1, 33}, 5, {.per_row = true, .act = Act::prelu}),
    };
}
