/*
 * Turns the range of real values into a scale and a zero point, and finds the shift at which a
 * layer's multipliers still fit.
 */
#include "ops/frame/quantisation.h"

#include <algorithm>

#include "common/check.h"

namespace ops {
Range range_of(std::span<const float> values) {
    if (values.empty()) return {0, 0};
    const auto [low, high] = std::ranges::minmax(values);
    return {low, high};
}

Quantisation quantisation(Range range, DataType type) {
    require(std::isfinite(range.low) && std::isfinite(range.high) && range.low <= range.high, tarn_bad_argument);
    const double low = std::min(range.low, 0.0f), high = std::max(range.high, 0.0f);
    const int steps = type == DataType::i16 ? UINT16_MAX : UINT8_MAX;
    const float scale = float((high - low) / steps);
    if (!std::isnormal(scale)) return {};                 // nothing but zeros
    // For {-1, 3} in 255 steps the scale is 4/255, and 1 / scale = 63.75 gives a zero point of 64.
    return {scale, std::min(nearest<int32_t>(-low / scale), steps)};
}

int shift_for(const std::vector<double>& factors) {
    // From the top, so the first that fits is the largest: a factor of 0.5 gets 22, where it
    // becomes 2^21, since 23 would make it 2^22.
    for (int shift = 30; shift >= 0; --shift)
        if (std::ranges::all_of(factors, [&](double factor) { return multiplier(std::abs(factor), shift) < 1 << 22; }))
            return shift;
    throw Fault(tarn_bad_argument);
}
}
