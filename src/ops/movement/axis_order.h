// The order of axes that a permute or a transpose names, as every back end reads it.
//
//     const std::optional<AxisSources> from = axis_sources({0, 2, 3, 1}, 4);       // to N, H, W, C
#pragma once
#include <array>
#include <optional>
#include <utility>

#include "common/check.h"
#include "ops/frame/shape_rules.h"

namespace ops {
// The input's axis for each of the output's. Four count as N, C, H, W, with a last entry of 0; five as N, C, D, H, W.
using AxisOrder = std::array<uint32_t, dimensions>;
// The input's dimension for each of the output's.
using AxisSources = std::array<Dimension, dimensions>;

// Nothing unless the first four or five entries name each axis once.
inline std::optional<AxisSources> axis_sources(const AxisOrder& order, size_t axes) {
    if (axes != 4 && axes != 5) return {};
    const auto dimension = [&](size_t axis) { return axes == 5 ? volume_axes[axis] : Dimension(axis); };
    AxisSources from = {dim_n, dim_c, dim_h, dim_w, dim_d};
    std::array<bool, dimensions> named = {};
    for (size_t k = 0; k < axes; ++k) {
        if (order[k] >= axes || std::exchange(named[order[k]], true)) return {};
        from[dimension(k)] = dimension(order[k]);
    }
    return from;
}

// For a kernel that trusts them. Throws 2 where there are none, or they don't lead from the one shape to the other.
inline AxisSources checked_sources(const AxisOrder& order, size_t axes, const Shape& in, const Shape& out) {
    const std::optional<AxisSources> from = axis_sources(order, axes);
    require(from.has_value(), tarn_bad_argument);
    for (const Dimension each : volume_axes) require(out[each] == in[(*from)[each]], tarn_bad_argument);
    return *from;
}
}
