// Hard sigmoid: slope · x + offset, kept within 0 … 1.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct HardSigmoidLayer {
    TarnLayer head;
    float slope = 0, offset = 0;
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(HardSigmoidLayer) == 72);
}

const TarnOpTypeDescriptor op_desc_type116 = op_type<HardSigmoidLayer, 0x3ce>(116, copy_five);
const Operator op_hard_sigmoid = {"HardSigmoid", &op_desc_type116};
}
