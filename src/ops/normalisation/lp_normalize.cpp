// Lp normalisation: divides the channels at each place by their norm.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct LpNormalizeLayer {
    TarnLayer head;
    float p = 2;
    int32_t axis = dim_c;
    float epsilon = 1e-12f;                   // is added under the root
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(LpNormalizeLayer) == 76);
}

const TarnOpTypeDescriptor op_desc_lp_normalize = op_type<LpNormalizeLayer, 0x248>(63, copy_five);
const Operator op_lp_normalize = {"LpNormalize", &op_desc_lp_normalize};
}
