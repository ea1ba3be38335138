// Softplus: log(1 + exp(x)).
#include "ops/elements/elements.h"
#include "ops/elements/map_opencl.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
void on_opencl(ClLayer& l) { map_on_opencl(l, "softplus"); }
}

const TarnOpTypeDescriptor op_desc_softplus = op_type<BareLayer<64>, 0x139>(49, copy_four);
const ClRecord cl_kernel_softplus = cl_record<ClMapState, 0x13b>(on_opencl);
// The CPU's list is empty and Vulkan's is left out, so only OpenCL can run this operator. That is
// why there is no curve in C++ here.
const Operator op_softplus = {"Softplus", &op_desc_softplus, {}, {&cl_kernel_softplus}};

Tensor softplus(NetBuilder& b, Tensor x) { return b.add_layer(op_softplus, {{x}})[0]; }
}
