// How real numbers become whole ones when a model is written: the scale of a range, multipliers, and tables.
//
//     const Quantisation q = quantisation(Range{-1, 3}, DataType::u8);
//     l.shift = shift_for({in.scale / out.scale});
//     l.multiplier = multiplier(in.scale / out.scale, l.shift);
#pragma once
#include <array>
#include <cmath>
#include <span>
#include <vector>

#include "common/fixed_point.h"
#include "ops/frame/shape.h"

namespace ops {
struct Range {
    float low, high;
};
Range range_of(std::span<const float> values);

// The nearest value that the type has.
template <class Int> Int nearest(double v) { return to_int<Int>(std::floor(v + 0.5)); }

struct Quantisation {
    float scale = 1;
    int32_t zero_point = 0;

    double real(int32_t q) const { return double(scale) * (double(q) - zero_point); }
    template <class Int> Int whole(double real) const { return nearest<Int>(real / scale + zero_point); }
};
// The range is widened to hold 0, and cut into 255 steps, or 65,535. Throws for one that isn't finite.
Quantisation quantisation(Range range, DataType type);
inline Quantisation quantisation(const TarnTensor& tensor) { return {tensor.scale, tensor.zero_point}; }

// The largest shift up to 30 that keeps all multipliers of a layer below 2²², so that paths of 32 bits can't overflow.
// Throws where not even 0 does.
int shift_for(const std::vector<double>& factors);
inline int32_t multiplier(double factor, int shift) { return nearest<int32_t>(std::ldexp(factor, shift)); }

// Entry i is value(i), rounded.
template <class Int, class Function> std::array<Int, 256> table_of(Function&& value) {
    std::array<Int, 256> table;
    for (size_t i = 0; i < table.size(); ++i) table[i] = nearest<Int>(value(int(i)));
    return table;
}
// A function of real numbers, from the bytes of one tensor to those of another.
template <class Function> std::array<uint8_t, 256> table_of(Quantisation in, Quantisation out, Function&& function) {
    return table_of<uint8_t>([&](int q) { return function(in.real(q)) / out.scale + out.zero_point; });
}
}
