// The hyperbolic tangent.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct TanhLayer {
    TarnLayer head;
    uint8_t table[256] = {};                  // 8-bit data: the output for each input
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(TanhLayer) == 320);
}

const TarnOpTypeDescriptor op_desc_tanh = op_type<TanhLayer, 0x126>(43, copy_four);
const Operator op_tanh = {"TanH", &op_desc_tanh};
}
