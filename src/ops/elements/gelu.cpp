// GELU: x · (1 + erf(x / √2)) / 2, or its usual approximation by a tanh.
#include "ops/elements/elements.h"
#include "ops/elements/map_opencl.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct GeluLayer {
    TarnLayer head;
    uint32_t form = 0;                        // GeluForm; all but the approximation count as exact
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(GeluLayer) == 68);

void on_opencl(ClLayer& l) {
    map_on_opencl(l, GeluForm(l.parameters<GeluLayer>().form) == GeluForm::by_tanh ? "gelu_tanh" : "gelu");
}
}

const TarnOpTypeDescriptor op_desc_gelu = op_type<GeluLayer, 0x436>(132, copy_four);
const ClRecord cl_kernel_gelu = cl_record<ClMapState, 0x43a>(on_opencl);
const Operator op_gelu = {"Gelu", &op_desc_gelu, {}, {&cl_kernel_gelu}};

Tensor gelu(NetBuilder& b, Tensor x, GeluForm form) {
    return b.add<GeluLayer>(op_gelu, {{x}}, [&](GeluLayer& l) { l.form = uint32_t(form); });
}
}
