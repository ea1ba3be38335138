#include "ops/convolution/conv3d_kernels.h"

namespace ops {
namespace {
template <class T> void run_plain(const TarnConv3dJob<T>* job) { convolve(job->convolution, job->scratch); }

template <class T> void run_packed(const TarnConv3dTileArgs<T>* args) {
    Convolution<T> c = args->convolution;
    c.blocks = conv3d_blocks(Conv3dLayout::blocks, c);
    convolve(c, args->scratch);
}

constexpr TarnConv3dKernelEntry<float> tarn_conv3d_fp32_direct_table[] = {
    {{3, 1, 1, false}, tarn_conv3d_fp32_k333_s111},
};
constexpr TarnConv3dKernelEntry<float> tarn_conv3d_fp32_packed_table[] = {
    {{3, 1, 1, false}, tarn_conv3d_fp32_packed_k333_s111},
    {{3, 2, 1, false}, tarn_conv3d_fp32_packed_k333_s222},
};
constexpr TarnConv3dKernelEntry<uint8_t> tarn_conv3d_int8_direct_table[] = {
    {{3, 1, 1, false}, tarn_conv3d_int8_k333_s111},
    {{3, {1, 2, 2}, 1, false}, tarn_conv3d_int8_k333_s122},
};
constexpr TarnConv3dKernelEntry<uint8_t> tarn_conv3d_int8_packed_table[] = {
    {{3, 1, 1, false}, tarn_conv3d_int8_packed_k333_s111},
    {{3, 2, 1, false}, tarn_conv3d_int8_packed_k333_s222},
};

template <class T> struct Kernels {
    std::span<const TarnConv3dKernelEntry<T>> direct, packed;
    Conv3dKernel<T> generic, depthwise;
};
template <class T> constexpr Kernels<T> kernels = {};
template <> constexpr Kernels<float> kernels<float> = {tarn_conv3d_fp32_direct_table, tarn_conv3d_fp32_packed_table,
                                                       tarn_conv3d_fp32_packed_generic, tarn_conv3d_fp32_packed_dw};
template <> constexpr Kernels<uint8_t> kernels<uint8_t> = {tarn_conv3d_int8_direct_table, tarn_conv3d_int8_packed_table,
                                                           tarn_conv3d_int8_packed_generic, tarn_conv3d_int8_packed_dw};
}

void tarn_conv3d_fp32_k333_s111(const TarnConv3dJob<float>* job) { run_plain(job); }
void tarn_conv3d_int8_k333_s111(const TarnConv3dJob<uint8_t>* job) { run_plain(job); }
void tarn_conv3d_int8_k333_s122(const TarnConv3dJob<uint8_t>* job) { run_plain(job); }

void tarn_conv3d_fp32_packed_k333_s111(const TarnConv3dTileArgs<float>* args) { run_packed(args); }
void tarn_conv3d_fp32_packed_k333_s222(const TarnConv3dTileArgs<float>* args) { run_packed(args); }
void tarn_conv3d_fp32_packed_generic(const TarnConv3dTileArgs<float>* args) { run_packed(args); }
void tarn_conv3d_fp32_packed_dw(const TarnConv3dTileArgs<float>* args) { run_packed(args); }
void tarn_conv3d_int8_packed_k333_s111(const TarnConv3dTileArgs<uint8_t>* args) { run_packed(args); }
void tarn_conv3d_int8_packed_k333_s222(const TarnConv3dTileArgs<uint8_t>* args) { run_packed(args); }
void tarn_conv3d_int8_packed_generic(const TarnConv3dTileArgs<uint8_t>* args) { run_packed(args); }
void tarn_conv3d_int8_packed_dw(const TarnConv3dTileArgs<uint8_t>* args) { run_packed(args); }

template <class T> Conv3dKernel<T> find_conv3d_kernel(Conv3dLayout layout, const Conv3dKey& key) {
    const bool plain = layout == Conv3dLayout::plain;
    for (const TarnConv3dKernelEntry<T>& entry : plain ? kernels<T>.direct : kernels<T>.packed)
        if (entry.key == key) return entry.run;
    return plain ? nullptr : key.depthwise ? kernels<T>.depthwise : kernels<T>.generic;
}
template Conv3dKernel<float> find_conv3d_kernel<float>(Conv3dLayout, const Conv3dKey&);
template Conv3dKernel<uint8_t> find_conv3d_kernel<uint8_t>(Conv3dLayout, const Conv3dKey&);
}
