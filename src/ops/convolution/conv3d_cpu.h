// The convolution of a volume as the CPU reads its layer: what the record and the builder share.
#pragma once
#include "ops/convolution/conv3d_kernels.h"
#include "ops/convolution/conv3d_layer.h"
#include "ops/frame/layer.h"

namespace ops {
extern const TarnKernelRecord cpu_kernel_conv3d;

#pragma pack(push, 1)
struct TarnConv3dState {
    Word tag;
    uint32_t scratch, scratch_size;
    int32_t inputs;                   // that the weights are for
    uint32_t reserved[6];
};
#pragma pack(pop)
static_assert(sizeof(TarnConv3dState) == 40);

// By the layer's pad mode, which counts differently on the GPUs.
inline constexpr BorderMode cpu_pad_modes[] = {BorderMode::constant, BorderMode::replicate, BorderMode::reflect,
                                               BorderMode::symmetric};

struct CpuConv3dLayer {
    CpuConv3dLayer(TarnNet* net, uint32_t offset, Conv3dLayout layout);
    CpuConv3dLayer(TarnNet* net, uint32_t offset);            // with the layout of its weights

    bool can_run() const;
    // The rest is for layers that can run.
    template <class T> bool suits_layout() const;
    int groups() const { return depthwise ? 1 : l.group; }    // a depthwise kernel takes all at once
    Conv3dKey key() const;
    // For the first group of the first item, without constants.
    template <class T> Convolution<T> convolution() const;

    TarnNet* const net;
    const uint32_t offset;
    const Conv3dLayer& l;
    const TensorView in, out;
    const Conv3dLayout layout;
    const bool depthwise;
};

int tarn_conv3d_run(TarnNet* net, uint32_t state, uint32_t layer);
// One item of a layer that has passed the run's checks.
int tarn_conv3d_fp32_batch(TarnNet* net, uint32_t state, uint32_t layer, int item);
int tarn_conv3d_int8_batch(TarnNet* net, uint32_t state, uint32_t layer, int item);
}
