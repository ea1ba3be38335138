// The operators as their definitions say: loops over every index, in double precision. The truth for the fast ones.
#pragma once
#include <cmath>
#include <vector>

#include "ops/convolution/convolution.h"
#include "ops/windows/windows.h"

using namespace ops;

// A tensor of floats that starts as zeros. The index z comes last in calls, as depth does in
// Shape, though in memory it lies between channel and row.
struct Plain {
    Shape shape;
    std::vector<float> data;          // N, C, D, H, W

    Plain(Shape shape) : shape(shape), data(shape.elements()) {}
    float& operator()(int n, int c, int y, int x, int z = 0) {
        // In a shape with C = 2, D = 2, H = 3, W = 5 the element c = 1, z = 1, y = 2, x = 3 is at
        // ((1 * 2 + 1) * 3 + 2) * 5 + 3 = 58. Indices aren't checked; has() is there to ask first.
        return data[size_t((((n * shape.c + c) * shape.d + z) * shape.h + y) * shape.w + x)];
    }
    // Borrows the other overload for its arithmetic. It returns a copy, so a const Plain can't be
    // written through it.
    float operator()(int n, int c, int y, int x, int z = 0) const { return const_cast<Plain&>(*this)(n, c, y, x, z); }
    bool has(int y, int x) const { return y >= 0 && y < shape.h && x >= 0 && x < shape.w; }

    // Writes value(n, c, y, x), or value(n, c, y, x, z), everywhere.
    template <class Value> Plain& fill(Value&& value) {
        // Takes the place apart again, the reverse of operator(): 58 is row 11, plane 3, channel
        // 1, hence y = 2, z = 1 and x = 3.
        for (size_t i = 0; i < data.size(); ++i) {
            const int row = int(i) / shape.w, plane = row / shape.h, channel = plane / shape.d;
            const int n = channel / shape.c, c = channel % shape.c, y = row % shape.h, x = int(i) % shape.w;
            // A value without z is called once per depth with the same arguments, so a function of
            // four indices has to suit all slices.
            if constexpr (requires { value(n, c, y, x); }) data[i] = float(value(n, c, y, x));
            else data[i] = float(value(n, c, y, x, plane % shape.d));
        }
        return *this;
    }
};

// For example, prelu with slope 0.25 turns -2 into -0.5, and relu6 turns 9 into 6. NaN fails both
// comparisons and passes through.
inline double activated(double v, Act act, double slope) {
    if (act == Act::none) return v;
    return v < 0 ? (act == Act::prelu ? v * slope : 0) : act == Act::relu6 && v > 6 ? 6 : v;
}

// Weights are ordered by output channel, input channel within the group, kernel row, kernel
// column. With 4 inputs, 6 outputs and 2 groups, inputs = 2 and outputs = 3, so output 4 reads
// channels 4 / 3 * 2 + i, which are 2 and 3.
inline Plain plain_conv(const Plain& in, Shape out, const ConvOptions& o, Floats w,
                        Floats bias) {
    const int inputs = in.shape[1] / o.groups, outputs = out[1] / o.groups;
    return Plain(out).fill([&](int n, int c, int y, int x) {
        double sum = bias.empty() ? 0 : bias[size_t(c)];
        for (int i = 0; i < inputs; ++i)
            for (int a = 0; a < o.kernel.h; ++a)
                for (int b = 0; b < o.kernel.w; ++b) {
                    // A negative index from border_index stands for a place outside, which reads
                    // as border_value.
                    const int row = border_index(o.border, y * o.stride.h + a * o.dilation.h - o.pad.top, in.shape[2]);
                    const int column =
                        border_index(o.border, x * o.stride.w + b * o.dilation.w - o.pad.left, in.shape[3]);
                    sum += (row < 0 || column < 0 ? o.border_value : in(n, c / outputs * inputs + i, row, column)) *
                           double(w[size_t(((c * inputs + i) * o.kernel.h + a) * o.kernel.w + b)]);
                }
        return activated(sum, o.act, o.slopes.empty() ? 0 : o.slopes[size_t(c)]);
    });
}

// Spreads each input over the outputs it touches, where plain_conv collects. The steps need their
// order: bias first, then all contributions, and the activation once the sums are complete.
inline Plain plain_deconv(const Plain& in, Shape out, const DeconvOptions& o, Floats w,
                          Floats bias) {
    const int inputs = in.shape[1] / o.groups, outputs = out[1] / o.groups;
    Plain result(out);
    result.fill([&](int, int c, int, int) { return bias.empty() ? 0 : bias[size_t(c)]; });
    for (int n = 0; n < out[0]; ++n)
        for (int c = 0; c < out[1]; ++c)
            for (int i = 0; i < inputs; ++i)
                for (int y = 0; y < in.shape[2]; ++y)
                    for (int x = 0; x < in.shape[3]; ++x)
                        for (int a = 0; a < o.kernel.h; ++a)
                            for (int b = 0; b < o.kernel.w; ++b) {
                                // With stride 2, dilation 1 and a top pad of 1, input row 1 and
                                // kernel row 2 land on 1 * 2 + 2 * 1 - 1 = 3. What lands in the
                                // pads is dropped.
                                const int row = y * o.stride.h + a * o.dilation.h - o.pad.top,
                                          column = x * o.stride.w + b * o.dilation.w - o.pad.left;
                                if (result.has(row, column))
                                    result(n, c, row, column) +=
                                        in(n, c / outputs * inputs + i, y, x) *
                                        w[size_t(((c * inputs + i) * o.kernel.h + a) * o.kernel.w + b)];
                            }
    // Works in place: fill reads each sum before it overwrites that same element, and touches no
    // other.
    return result.fill([&](int n, int c, int y, int x) {
        return activated(result(n, c, y, x), o.act, o.slopes.empty() ? 0 : o.slopes[size_t(c)]);
    });
}

inline Plain plain_pool(const Plain& in, Shape out, const PoolOptions& o) {
    const Extent window = o.whole_plane ? Extent{in.shape[2], in.shape[3]} : o.window;
    return Plain(out).fill([&](int n, int c, int y, int x) {
        double largest = -1e30, sum = 0;
        int count = 0;
        for (int a = 0; a < window.h; ++a)
            for (int b = 0; b < window.w; ++b) {
                const int row = y * o.stride.h + a - o.pad.top, column = x * o.stride.w + b - o.pad.left;
                // A window may reach beyond the end pad when sizes are rounded up. With height 5
                // and a bottom pad of 1, row 5 is a pad that can count and row 6 counts for
                // nothing.
                const bool declared = row < in.shape[2] + o.pad.bottom && column < in.shape[3] + o.pad.right;
                count += in.has(row, column) || (o.count_pads && declared);
                if (!in.has(row, column)) continue;
                largest = std::max<double>(largest, in(n, c, row, column));
                sum += in(n, c, row, column);
            }
        // The maximum ignores pads altogether. The mean divides by count, which includes the
        // declared pads if count_pads is set, though they add nothing to the sum.
        return o.kind == PoolKind::max ? largest : sum / count;
    });
}
