// ELU: x where x > 0, else alpha · (exp(x) − 1).
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct EluLayer {
    TarnLayer head;
    float alpha = 0;
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(EluLayer) == 68);
}

const TarnOpTypeDescriptor op_desc_elu = op_type<EluLayer, 0x36a>(109, copy_five, tarn_op_return_one);
const Operator op_elu = {"Elu", &op_desc_elu};
}
