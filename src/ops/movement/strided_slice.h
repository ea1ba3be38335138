// Which elements a strided slice takes, on every back end.
#pragma once
#include <array>
#include <optional>

#include "engine/net_block.h"

namespace ops {
// Output i is input begin + i · step. Nothing says that these places lie inside the input.
struct SliceAxis {
    int64_t begin, step, count;
};
using SliceAxes = std::array<SliceAxis, dimensions>;          // by dimension: N, C, H, W, D

// For the input as it is now; what the layer doesn't cut is taken whole. Nothing: it names an axis that isn't there.
std::optional<SliceAxes> slice_axes(TarnNet* net, uint32_t layer);
}
