// The element map for bytes: a function of one byte is a table.
//
//     map_bytes(in, out, [&](int x) { return requantise(x * factor, shift, out.zero_point); });
#pragma once
#include "ops/frame/copy.h"

namespace ops {
constexpr int byte_values = 256;

void look_up(const TensorView& in, const TensorView& out, const uint8_t (&table)[byte_values]);

template <class Function> void map_bytes(const TensorView& in, const TensorView& out, const Function& function) {
    if (out.shape.elements() < byte_values) return copy_as<uint8_t, uint8_t>(in, out, function);
    uint8_t table[byte_values];
    for (int x = 0; x < byte_values; ++x) table[x] = function(x);
    look_up(in, out, table);
}

// From the zero point of one view to that of the other.
void requantise(const TensorView& in, const TensorView& out, int32_t multiplier, int shift);
}
