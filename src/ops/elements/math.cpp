// Math: one of the usual functions, of each element.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct MathLayer {
    TarnLayer head;
    uint32_t function = 2;                    // 0 |x|, 1 −x, 2 exp, 3 log, 4 √x, 5 a power, 6 1 / x
    float exponent = 0;                       // of the power
    uint8_t reserved[25] = {};
};
#pragma pack(pop)
static_assert(sizeof(MathLayer) == 65);
}

const TarnOpTypeDescriptor op_desc_math = op_type<MathLayer, 0x130>(46, copy_five);
const Operator op_math = {"Math", &op_desc_math};
}
