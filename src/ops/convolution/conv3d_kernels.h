// The kernels of a volume's convolution: one for plain weights of a few windows, and one for weights in blocks.
//
// All of them are convolve() with a third axis. They pad as they go, so their input is the tensor itself.
#pragma once
#include "ops/convolution/conv3d.h"
#include "ops/convolution/winograd.h"

namespace ops {
// One group of one item; all channels of a depthwise layer.
template <class T> struct TarnConv3dJob {
    Convolution<T> convolution;               // without `blocks`: the kernel knows how its weights lie
    void* scratch;                            // staging_bytes() of them
};

struct Conv3dKey {
    Extent3d kernel, stride, dilation;
    bool depthwise;
    bool operator==(const Conv3dKey&) const = default;
};
template <class T> using Conv3dKernel = void (*)(const TarnConv3dJob<T>*);

// For any layout but Winograd's. Null: the weights are plain, and there is no kernel for such a window.
template <class T> Conv3dKernel<T> find_conv3d_kernel(Conv3dLayout layout, const Conv3dKey& key);

// Where the weights of one group lie. Transformed weights of bytes are elements of 16 bits.
template <class T> WeightBlocks conv3d_blocks(Conv3dLayout layout, const Convolution<T>& c) {
    constexpr int width = 4;
    if (layout == Conv3dLayout::winograd)
        return WeightBlocks(volume_positions).add(c.out_channels, width, c.in_channels);
    const ptrdiff_t depth = times(c.planes_seen(), times(c.rows.taps, c.columns.taps));
    return WeightBlocks().add(c.out_channels, layout == Conv3dLayout::plain ? 1 : width, depth);
}
}
