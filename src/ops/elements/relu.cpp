// ReLU and its kin: x where x ≥ 0. Below, ReLU gives 0 and PReLU x · slope; ReLU6 is a ReLU that ends at 6.
//
// PReLU's constant holds its slopes, one for each channel.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct PReluLayer {
    TarnLayer head;
    int32_t multiplier = 0;                   // 8-bit data: of the positive side, and
    uint32_t shift = 0;                       // the shift after it
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(PReluLayer) == 72);
}

const TarnOpTypeDescriptor op_desc_relu = op_type<BareLayer<76>, 0x5>(4, copy_five, tarn_op_return_one);
const Operator op_relu = {"ReLU", &op_desc_relu};

const TarnOpTypeDescriptor op_desc_relu6 = op_type<BareLayer<76>, 0xcc>(34, copy_five, tarn_op_return_one);
const Operator op_relu6 = {"ReLU6", &op_desc_relu6};

const TarnOpTypeDescriptor op_desc_prelu = op_type<PReluLayer, 0x31>(16, copy_five, tarn_op_return_one);
const Operator op_prelu = {"PReLU", &op_desc_prelu};
}
