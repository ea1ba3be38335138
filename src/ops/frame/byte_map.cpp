/*
 * Looks bytes up in a table of 256 results. requantise gets its table through map_bytes, which
 * skips it for fewer than 256 items.
 */
#include "ops/frame/byte_map.h"

#include "ops/frame/requantise.h"

namespace ops {
void look_up(const TensorView& in, const TensorView& out, const uint8_t (&table)[byte_values]) {
    copy_as<uint8_t, uint8_t>(in, out, [entries = +table](uint8_t x) { return entries[x]; });
}

void requantise(const TensorView& in, const TensorView& out, int32_t multiplier, int shift) {
    map_bytes(in, out, [&](int64_t x) { return requantise((x - in.zero_point) * multiplier, shift, out.zero_point); });
}
}
