// The largest value of each window of a pooling layer: first within each row of the input, then over rows and slices.
// A large window costs the sum of its sides, not their product.
//
//     const Scratch memory(net, state.scratch, state.scratch_size, largest_scratch(in.shape, out.shape));
//     pool_largest(in, out, axes, memory.data, [](float most, float v) { return v > most ? v : most; });
//
// `pick` is asked in the order in which samples are stored, with what it gave for the parts before. Halves are floats.
#pragma once
#include "ops/frame/map.h"
#include "ops/windows/pool_window.h"

namespace ops {
template <class T, class Pick>
void pool_row_largest(const PoolAxis& axis, const T* __restrict in, T* __restrict out, int count, Pick pick) {
    constexpr int fewest = 4;                     // windows inside the row, to go side by side
    const auto inside = [&](int x) { return axis.span(x).samples() == axis.window; };
    int first = 0;
    while (first < count && !inside(first)) ++first;
    int last = first;
    while (last < count && inside(last)) ++last;
    if (last - first < fewest) last = first;

    const auto side_by_side = [&](auto stride) {
        const T* samples = in + ptrdiff_t{first} * stride - axis.pad;
        for (int j = 0; j < axis.window; ++j, ++samples)
            for (ptrdiff_t x = 0; x < last - first; ++x) out[first + x] = pick(out[first + x], samples[x * stride]);
    };
    const auto one_by_one = [&](int from, int to) {
        for (int x = from; x < to; ++x)
            for (int i = axis.span(x).from; i < axis.span(x).to; ++i) out[x] = pick(out[x], in[i]);
    };
    one_by_one(0, first);
    if (last > first) axis.stride == 1 ? side_by_side(std::integral_constant<int, 1>()) : side_by_side(axis.stride);
    one_by_one(last, count);
}

inline uint64_t largest_scratch(Shape in, Shape out) {
    return sizeof(float) * uint64_t(times(times(in.d, in.h), out.w) + std::max(in.w, out.w));
}

template <class T, class Pick>
void pool_largest(const ViewOf<T>& in, const ViewOf<T>& out, const PoolAxes& axes, void* scratch, Pick pick) {
    using Worked = std::conditional_t<is_byte<T>, uint8_t, float>;
    constexpr bool widened = !std::is_same_v<T, Worked>;
    constexpr Worked lowest = Worked(lowest_of<T>);
    const int width = out.shape.w;
    Worked *const wide = static_cast<Worked*>(scratch), *const rows = wide + std::max(in.shape.w, width);
    const auto row_at = [&](int z, int y) { return rows + (ptrdiff_t{z} * in.shape.h + y) * width; };
    const auto pool_channel = [&](int n, int c) {
        for (int z = 0; z < in.shape.d; ++z)
            for (int y = 0; y < in.shape.h; ++y) {
                std::fill_n(row_at(z, y), width, lowest);
                if constexpr (widened) widen(in.at(n, c, y, 0, z), wide, in.shape.w);
                const Worked* samples = wide;
                if constexpr (!widened) samples = in.at(n, c, y, 0, z);
                pool_row_largest(axes.across, samples, row_at(z, y), width, pick);
            }
        for (int z = 0; z < out.shape.d; ++z)
            for (int y = 0; y < out.shape.h; ++y) {
                Worked* __restrict result = wide;
                if constexpr (!widened) result = out.at(n, c, y, 0, z);
                std::fill_n(result, width, lowest);
                const PoolSpan slices = axes.deep.span(z), down = axes.down.span(y);
                for (int slice = slices.from; slice < slices.to; ++slice)
                    for (int i = down.from; i < down.to; ++i) {
                        const Worked* const row = row_at(slice, i);
                        for (int x = 0; x < width; ++x) result[x] = pick(result[x], row[x]);
                    }
                if constexpr (widened) narrow(wide, out.at(n, c, y, 0, z), width);
            }
    };
    for (int n = 0; n < out.items(); ++n)
        for (int c = 0; c < out.shape.c; ++c) pool_channel(n, c);
}
}
