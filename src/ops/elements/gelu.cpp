// GELU: x · (1 + erf(x / √2)) / 2, or its usual approximation by a tanh.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct GeluLayer {
    TarnLayer head;
    uint32_t form = 0;                        // 1: the approximation
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(GeluLayer) == 68);
}

const TarnOpTypeDescriptor op_desc_gelu = op_type<GeluLayer, 0x436>(132, copy_four);
const Operator op_gelu = {"Gelu", &op_desc_gelu};
}
