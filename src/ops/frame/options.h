// What the descriptions of layers with a window have in common.
#pragma once
#include <cstdint>

namespace ops {
// A number for both directions, or one for each: .stride = 2, .kernel = {1, 5}.
struct Extent {
    constexpr Extent(int both) : h(both), w(both) {}
    constexpr Extent(int h, int w) : h(h), w(w) {}
    int h, w;
};
struct Pads {
    constexpr Pads(int all) : top(all), left(all), bottom(all), right(all) {}
    constexpr Pads(int top, int left, int bottom, int right) : top(top), left(left), bottom(bottom), right(right) {}
    int top, left, bottom, right;
};
// Stored takes the pads given; same chooses them so that only the stride shrinks the output; valid has none.
enum class PadMode : uint32_t { stored, same, valid };
}
