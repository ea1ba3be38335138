// What layers with a window have in common: how many places it has along an axis, and which pads go with them.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstdlib>

namespace ops {
// Extents are a model's own numbers: any of them may make no sense.
struct WindowAxis {
    int64_t in, window, stride, dilation;

    int64_t reach() const { return (window - 1) * dilation + 1; }
    // Whether places along an axis of this length, with its pads, are ints: everywhere else they have to be.
    bool fits(int64_t length, int64_t begin, int64_t end) const {
        return length + std::abs(begin) + std::abs(end) + std::abs(reach()) + std::abs(stride) <= INT32_MAX;
    }
    int64_t outputs(int64_t begin, int64_t end) const { return stride ? (begin + in + end - reach()) / stride + 1 : 1; }
    // All pads along the axis, so that the output is as long as the input, over the stride.
    int64_t same() const {
        const int64_t rest = stride ? in % stride : 0;
        return std::max<int64_t>(0, reach() - (rest ? rest : stride));
    }
};

// Writes the pads that the layer's pad type stands for: 1 computes them, 2 clears them, others keep them. An odd one goes
// to the end.
template <class Layer> void settle_pads(Layer& layer, const WindowAxis& down, const WindowAxis& across) {
    if (layer.pad_type != 1 && layer.pad_type != 2) return;
    const int32_t rows = layer.pad_type == 1 ? int32_t(down.same()) : 0,
                  columns = layer.pad_type == 1 ? int32_t(across.same()) : 0;
    layer.pad_top = rows / 2;
    layer.pad_bottom = rows - rows / 2;
    layer.pad_left = columns / 2;
    layer.pad_right = columns - columns / 2;
}
}
