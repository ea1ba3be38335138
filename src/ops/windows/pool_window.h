// The windows of a pooling layer on the CPU, in two dimensions or three, clipped to their input.
//
//     each_window(in, out, axes, [](const Window<float>& window, float& result) { result = mean_in(window); });
#pragma once
#include <algorithm>
#include <bit>

#include "common/fixed_point.h"
#include "ops/frame/totals.h"

namespace ops {
// What a window covers along one axis: samples of the input, and how many cells a mean counts.
struct PoolSpan {
    int from, to, counted;

    int samples() const { return std::max(to - from, 0); }
};

struct PoolAxis {
    int size = 1, window = 1, stride = 1;
    int pad = 0;                              // before the input
    int counted_before = 0, counted_after = 0;    // cells beyond its ends that a mean counts

    PoolSpan span(int i) const {
        const int start = i * stride - pad, end = std::min(start + window, size + counted_after);
        return {std::max(start, 0), std::min(end, size), std::max(end - std::max(start, -counted_before), 0)};
    }
};

struct PoolAxes {
    PoolAxis down, across, deep = {};
};

template <class T> struct Window {
    const T* channel;
    ptrdiff_t slice_step, row_step;
    PoolSpan slices, rows, columns;

    // Calls visit(sample, its distance from the channel's first), in the order in which they are stored.
    template <class Visit> void each(Visit&& visit) const {
        for (int z = slices.from; z < slices.to; ++z)
            for (int y = rows.from; y < rows.to; ++y)
                for (ptrdiff_t row = z * slice_step + y * row_step, x = columns.from; x < columns.to; ++x)
                    visit(channel[row + x], row + x);
    }
    int64_t counted() const { return times(times(slices.counted, rows.counted), columns.counted); }
    int64_t samples() const { return int64_t{slices.samples()} * rows.samples() * columns.samples(); }
};

template <class T, class Visit>
void each_window(const ViewOf<T>& in, const ViewOf<T>& out, const PoolAxes& axes, Visit&& visit) {
    Window<T> window = {nullptr, in.step[dim_d], in.step[dim_h], {}, {}, {}};
    for (int n = 0; n < out.items(); ++n)
        for (int c = 0; c < out.shape.c; ++c)
            for (int z = 0; z < out.shape.d; ++z)
                for (int y = 0; y < out.shape.h; ++y) {
                    window.channel = in.at(n, c), window.slices = axes.deep.span(z), window.rows = axes.down.span(y);
                    T* const row = out.at(n, c, y, 0, z);
                    for (int x = 0; x < out.shape.w; ++x) {
                        window.columns = axes.across.span(x);
                        visit(window, row[x]);
                    }
                }
}

// Of floats or halves. Pads hold 0.
template <class T> float mean_in(const Window<T>& window) {
    double sum = 0;
    window.each([&](T v, ptrdiff_t) { sum += float(v); });
    return float(sum) / float(std::max<int64_t>(window.counted(), 1));
}

// A pad cell is added only where it counts.
inline int64_t sum_in(const Window<uint8_t>& window, uint8_t pad) {
    int64_t sum = pad * (window.counted() - window.samples());
    window.each([&](uint8_t v, ptrdiff_t) { sum += v; });
    return sum;
}

// How volumes and whole planes round their means.
inline uint8_t byte_mean_by_reciprocal(int64_t sum, int64_t count) {
    return to_int<uint8_t>(__builtin_fmaf(float(sum), 1 / float(std::max<int64_t>(count, 1)), 0.5f));
}

// What the pad cells of bytes hold: the low byte of the word that is a float for other data.
template <class Layer> uint8_t pad_byte(const Layer& l) { return uint8_t(std::bit_cast<uint32_t>(float{l.pad_value})); }
}
