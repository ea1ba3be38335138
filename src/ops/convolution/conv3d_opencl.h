// The border of a volume on OpenCL, for both records of its convolution.
#pragma once
#include "ops/convolution/conv3d_layer.h"
#include "ops/frame/opencl/padding.h"

namespace ops {
// With `more` rows and columns at the end than the layer asks for.
inline ClTensor padded_source(ClLayer& l, ClSidePass& padding, Extent more = 0) {
    const Conv3dLayer& p = l.parameters<Conv3dLayer>();
    VolumePads pads = pads_of(p);
    pads.plane.bottom += more.h, pads.plane.right += more.w;
    return padded_volume(l, padding, BorderMode(p.pad_mode), p.pad_value, pads);
}
}
