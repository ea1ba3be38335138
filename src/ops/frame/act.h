// Activations that layers apply to their own results, as they store them.
#pragma once
#include <cstdint>

namespace ops {
enum class Act : uint32_t { none, relu, relu6, prelu };      // prelu: x · slope where x ≤ 0, one slope for each channel
}
