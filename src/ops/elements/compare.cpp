// Compare: 1 where a relation holds between the input and a second one, or a constant; else 0.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct CompareLayer {
    TarnLayer head;
    uint32_t relation = 0;                    // 0 =, 1 ≠, 2 <, 3 ≤, 4 >, 5 ≥
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(CompareLayer) == 68);
}

const TarnOpTypeDescriptor op_desc_compare =
    op_type<CompareLayer, 0x3f2>(128, with_tensors<one_or_more, {1}, first_five>);
const Operator op_compare = {"Compare", &op_desc_compare};
}
