// Sorts a deconvolution's weights from group, input, output to group, output, input, for callers that want this step
// alone. Channels are those of a group; both sides are dense, and don't overlap.
#pragma once
#include "engine/net_block.h"
#include "ops/frame/copy.h"

namespace ops {
template <class T> void reorder_weights(const T* from, T* to, int groups, int outputs, int inputs, int taps) {
    if (groups < 1 || outputs < 1 || inputs < 1 || taps < 1) return;
    const TensorView given = TensorView{const_cast<T*>(from), type_of<T>, {groups, inputs, outputs, taps}}.dense();
    copy(given.permuted({dim_n, dim_h, dim_c, dim_w, dim_d}),
         TensorView{to, type_of<T>, {groups, outputs, inputs, taps}}.dense());
}

inline int deconv_weights_reorder_f32(const float* from, float* to, int groups, int outputs, int inputs, int kernel_h,
                                      int kernel_w) {
    reorder_weights(from, to, groups, outputs, inputs, kernel_h * kernel_w);
    return tarn_ok;
}
inline void deconv_weights_reorder_u8(const uint8_t* from, uint8_t* to, int groups, int outputs, int inputs,
                                      int kernel_h, int kernel_w) {
    reorder_weights(from, to, groups, outputs, inputs, kernel_h * kernel_w);
}
}
