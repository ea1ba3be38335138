// The kernels of a volume's convolution by name, with the tables that pick one for a layer.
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
template <class T> using TarnConv3dTileArgs = TarnConv3dJob<T>;

// Of plain weights.
void tarn_conv3d_fp32_k333_s111(const TarnConv3dJob<float>* job);
void tarn_conv3d_int8_k333_s111(const TarnConv3dJob<uint8_t>* job);
void tarn_conv3d_int8_k333_s122(const TarnConv3dJob<uint8_t>* job);

// Of weights in blocks.
void tarn_conv3d_fp32_packed_k333_s111(const TarnConv3dTileArgs<float>* args);
void tarn_conv3d_fp32_packed_k333_s222(const TarnConv3dTileArgs<float>* args);
void tarn_conv3d_fp32_packed_generic(const TarnConv3dTileArgs<float>* args);
void tarn_conv3d_fp32_packed_dw(const TarnConv3dTileArgs<float>* args);
void tarn_conv3d_int8_packed_k333_s111(const TarnConv3dTileArgs<uint8_t>* args);
void tarn_conv3d_int8_packed_k333_s222(const TarnConv3dTileArgs<uint8_t>* args);
void tarn_conv3d_int8_packed_generic(const TarnConv3dTileArgs<uint8_t>* args);
void tarn_conv3d_int8_packed_dw(const TarnConv3dTileArgs<uint8_t>* args);

struct Conv3dKey {
    Extent3d kernel, stride, dilation;
    bool depthwise;
    bool operator==(const Conv3dKey&) const = default;
};
template <class T> using Conv3dKernel = void (*)(const TarnConv3dJob<T>*);
template <class T> struct TarnConv3dKernelEntry {
    Conv3dKey key;
    Conv3dKernel<T> run;
};

// For any layout but Winograd's. Null: the weights are plain, and the table has no such window.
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
