// The border of a volume on OpenCL, for both records of its convolution.
#pragma once
#include "ops/convolution/conv3d_layer.h"
#include "ops/frame/opencl/padding.h"

namespace ops {
inline bool has_pads(const Conv3dLayer& p) {
    return p.pad_d_begin || p.pad_h_begin || p.pad_w_begin || p.pad_d_end || p.pad_h_end || p.pad_w_end;
}

// With `more` rows and columns at the end than the layer asks for.
inline ClTensor padded_source(ClLayer& l, ClSidePass& padding, Extent more = 0) {
    const Conv3dLayer& p = l.parameters<Conv3dLayer>();
    const Pads plane = {p.pad_h_begin, p.pad_w_begin, p.pad_h_end + more.h, p.pad_w_end + more.w};
    return padded_volume(l, padding, BorderMode(p.pad_mode), p.pad_value, {plane, p.pad_d_begin, p.pad_d_end});
}
}
