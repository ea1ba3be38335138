// Binds the kernels of global_pooling.cl to a layer's input and output. A sum is multiplied by the factor.
#pragma once
#include "ops/frame/opencl/record.h"

namespace ops {
inline Int8 reduction_sizes(const ClTensor& in, const ClTensor& out) {
    return {in.w, in.h, in.d, in.c, in.pitch, in.plane, out.pitch, out.plane};
}

// One value for each channel.
inline void bind_plane_reduction(const ClLayer& l, const ClPass& pass, float factor) {
    const ClTensor in = l.in(), out = l.out_like({in.n, in.c});
    const int32_t group = pass.group_for(int64_t{(in.w + 3) / 4 * 4} * in.h);
    pass.bind({.h = in.c * in.n, .w = group}, {in, out, factor, reduction_sizes(in, out)});
}

inline void bind_row_reduction(const ClLayer& l, const ClPass& pass, float factor) {
    const ClTensor in = l.in(), out = l.out_like({in.n, in.c, in.h, 1, in.d});
    const int32_t group = pass.group_for_row(in.w);
    pass.bind({in.n, in.c, in.h, group, in.d},
              {in, out, factor, reduction_sizes(in, out), tarn_cl_channel_tail_mask(uint32_t(in.w), DataType::f32),
               LocalMemory{sizeof(float) * size_t(group)}});
}
}
