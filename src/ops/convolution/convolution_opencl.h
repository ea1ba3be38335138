// Which kernel takes a convolution's window on OpenCL, whether its weights are stored or given.
#pragma once
#include "ops/convolution/convolution_layer.h"
#include "ops/convolution/layer_opencl.h"

namespace ops {
// `depthwise` is the state's flag. Such kernels add the border themselves.
inline bool pads_itself(const ConvolutionLayer& p, uint32_t depthwise) { return p.group >= 2 && depthwise; }
std::string convolution_kernel(const ConvolutionLayer& p, uint32_t depthwise);

// Who adds the border: a depthwise kernel, a pass ahead of it, or nobody.
struct Bordering {
    bool by_kernel, by_pass;
};
Bordering choose_bordering(const Finishing& f);
void check_window(const ClLayer& l, const Shape& source, Bordering bordering);
}
