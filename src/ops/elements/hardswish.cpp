// Hard swish: x · min(max(x + 3, 0), 6) / 6.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct HardSwishLayer {
    TarnLayer head;
    int32_t value_multiplier = 0;             // 8-bit data: input scale / output scale · 2^shift
    int32_t gate_multiplier = 0;              // input scale / 6 · 2^shift
    uint32_t shift = 0;
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(HardSwishLayer) == 76);
}

const TarnOpTypeDescriptor op_desc_hardswish = op_type<HardSwishLayer, 0x157>(52, copy_four);
const Operator op_hardswish = {"HardSwish", &op_desc_hardswish};
}
