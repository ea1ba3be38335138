// Sigmoid: 1 / (1 + exp(−x)).
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct SigmoidLayer {
    TarnLayer head;
    uint8_t table[256] = {};                  // 8-bit data: the output for each input
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(SigmoidLayer) == 320);
}

const TarnOpTypeDescriptor op_desc_sigmoid = op_type<SigmoidLayer, 0x26>(11, copy_five);
const Operator op_sigmoid = {"Sigmoid", &op_desc_sigmoid};
}
