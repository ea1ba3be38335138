/*
 * Picks a volume convolution's kernel from the layout of its weights; the window matters for plain
 * weights alone. The packed kernel adds the blocks to a copy of the convolution, since the job is
 * const.
 */
#include "ops/convolution/conv3d_kernels.h"

namespace ops {
namespace {
template <class T> void run_plain(const TarnConv3dJob<T>* job) { convolve(job->convolution, job->scratch); }

template <class T> void run_packed(const TarnConv3dJob<T>* job) {
    Convolution<T> c = job->convolution;
    c.blocks = conv3d_blocks(Conv3dLayout::blocks, c);
    convolve(c, job->scratch);
}

// Those that take plain weights: windows of 3 x 3 x 3.
constexpr Conv3dKey stride_111 = {3, 1, 1, false}, stride_122 = {3, {1, 2, 2}, 1, false};
// With a stride of 1 x 2 x 2, bytes find a kernel and floats get null.
template <class T> bool takes_plain_weights(const Conv3dKey& key) {
    return key == stride_111 || (is_byte<T> && key == stride_122);
}
}

template <class T> Conv3dKernel<T> find_conv3d_kernel(Conv3dLayout layout, const Conv3dKey& key) {
    if (layout != Conv3dLayout::plain) return run_packed<T>;
    return takes_plain_weights<T>(key) ? run_plain<T> : nullptr;
}
template Conv3dKernel<float> find_conv3d_kernel<float>(Conv3dLayout, const Conv3dKey&);
template Conv3dKernel<uint8_t> find_conv3d_kernel<uint8_t>(Conv3dLayout, const Conv3dKey&);
}
