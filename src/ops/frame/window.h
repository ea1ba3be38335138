// What layers with a window have in common: how many places it has along an axis, and which pads go with them.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstdlib>

namespace ops {
struct AxisPads {
    int32_t begin, end;
};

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
    // What a pad type stands for: 1 computes the pads, 2 has none, others keep them. An odd one goes to the end.
    AxisPads pads(uint32_t pad_type, AxisPads stored) const {
        if (pad_type != 1 && pad_type != 2) return stored;
        const int32_t all = pad_type == 1 ? int32_t(same()) : 0;
        return {all / 2, all - all / 2};
    }
};

// Writes the pads that the layer's pad type stands for.
template <class Layer> void settle_pads(Layer& layer, const WindowAxis& down, const WindowAxis& across) {
    const AxisPads rows = down.pads(layer.pad_type, {layer.pad_top, layer.pad_bottom}),
                   columns = across.pads(layer.pad_type, {layer.pad_left, layer.pad_right});
    layer.pad_top = rows.begin, layer.pad_bottom = rows.end;
    layer.pad_left = columns.begin, layer.pad_right = columns.end;
}
}
