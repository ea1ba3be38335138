// The convolution of a volume as its definition says, in double precision.
#pragma once
#include "ops/convolution/conv3d.h"
#include "plain.h"

// Like plain_conv with a third axis. The weights of one input channel lie together, taps of them,
// so input i of output c begins at (c * inputs + i) * taps.
inline Plain plain_conv3d(const Plain& in, Shape out, const Conv3dOptions& o, Floats w, Floats bias) {
    const int inputs = in.shape.c / o.groups, outputs = out.c / o.groups, taps = o.kernel.d * o.kernel.h * o.kernel.w;
    return Plain(out).fill([&](int n, int c, int y, int x, int z) {
        double sum = bias.empty() ? 0 : bias[size_t(c)];
        for (int k = 0; k < taps; ++k) {
            // Splits k into depth, row and column. In a kernel of 2x3x4, k = 17 gives kd = 1, kh =
            // 1, kw = 1, as 12 + 4 + 1 = 17.
            const int kd = k / o.kernel.w / o.kernel.h, kh = k / o.kernel.w % o.kernel.h, kw = k % o.kernel.w;
            const int slice = border_index(o.border, z * o.stride.d + kd * o.dilation.d - o.pad_begin.d, in.shape.d),
                      row = border_index(o.border, y * o.stride.h + kh * o.dilation.h - o.pad_begin.h, in.shape.h),
                      column = border_index(o.border, x * o.stride.w + kw * o.dilation.w - o.pad_begin.w, in.shape.w);
            // Leaving the volume along one axis is enough for all input channels to read
            // border_value at this tap.
            const bool outside = slice < 0 || row < 0 || column < 0;
            for (int i = 0; i < inputs; ++i)
                sum += (outside ? o.border_value : in(n, c / outputs * inputs + i, row, column, slice)) *
                       double(w[size_t((c * inputs + i) * taps + k)]);
        }
        return activated(sum, o.act, o.slopes.empty() ? 0 : o.slopes[size_t(c)]);
    });
}
