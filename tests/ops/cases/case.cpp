/*
 * Implements Net, which builds a net and the plain values it should give side by side. Inputs and
 * constants are drawn or taken over, then rounded to their type before either side uses them, so
 * rounding of the input never counts as an error of the layer.
 */
#include "case.h"

#include <algorithm>

#include "../numbers.h"
#include "ops/movement/movement.h"

namespace {
void round_to(DataType type, Range range, std::vector<float>& values) {
    const Quantisation q = is_quantised(type) ? quantisation(range, type) : Quantisation{};
    for (float& v : values)
        if (type == DataType::f16) v = float(Half(v));
        else if (type == DataType::u8) v = float(q.real(q.whole<uint8_t>(v)));
        else if (type == DataType::i16) v = float(q.real(q.whole<uint16_t>(v)));
        else if (type == DataType::i32) v = std::round(v);
}
}

std::vector<float> Net::draw(size_t count, Range range) {
    std::vector<float> values = fractions(count, ++seed);
    // Maps -1 to 1 onto the range: 0 in a range of -0.7 to 1 becomes 0.15.
    for (float& v : values) v = range.low + (v + 1) / 2 * (range.high - range.low);
    return values;
}

Value Net::input(Shape shape, Format format) {
    constexpr Range ranges[] = {{-0.7f, 1}, {-1, 0.55f}, {-0.3f, 0.9f}};
    if (!format.range) format.range = ranges[inputs.size() % std::size(ranges)];
    Plain values(shape);
    values.data = draw(shape.elements(), *format.range);
    return input(std::move(values), format);
}

Value Net::input(Plain values, Format format) {
    if (!format.range) format.range = range_of(values.data);
    round_to(format.type.value_or(type), *format.range, values.data);
    // A volume of {2, 5, 3, 7, 3} enters as {2, 15, 3, 7}. The flat tensor is the one recorded as
    // input, and the case sees the reshaped one.
    if (const Shape s = values.shape; s.d > 1 && !takes_volumes) {
        const Tensor flat = b.input({s.n, s.c * s.d, s.h, s.w}, {.type = format.type, .range = format.range});
        inputs.push_back({values, flat});
        return {std::move(values), b.fix(reshape(b, flat, s), {.layout = format.layout})};
    }
    const Tensor tensor = b.input(values.shape, format);
    return inputs.emplace_back(Value{std::move(values), tensor});
}

Floats Net::numbers(size_t count, Range range) { return numbers(draw(count, range)); }

Floats Net::numbers(std::vector<float> values) {
    round_to(is_quantised(type) ? DataType::u8 : type, range_of(values), values);
    // A deque doesn't move its elements when it grows, so Floats handed out earlier stay valid.
    return constants.emplace_back(std::move(values));
}

Value Net::made(Tensor y, Plain&& values, std::optional<Range> range) {
    if (is_quantised(b.record(y).type)) {
        b.fix(y, {.range = range.value_or(range_of(values.data))});
        // The limits are widened to take in 0.
        if (range)
            for (float& v : values.data) v = std::clamp(v, std::min(range->low, 0.0f), std::max(range->high, 0.0f));
    }
    return {std::move(values), y};
}

void Net::allow_for_terms(size_t terms, bool winograd_on_opencl) {
    if (type != DataType::f16) return;
    // 27 terms allow about 5.2 times the usual tolerance.
    tolerance = std::sqrt(float(terms));
    tolerance_on_opencl = winograd_on_opencl ? 5 : 1;
}
