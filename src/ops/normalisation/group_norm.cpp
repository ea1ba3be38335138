// Group norm: (x − mean) / √(variance + epsilon), over each group of channels of an item.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct GroupNormLayer {
    TarnLayer head;
    float epsilon = 0;
    int32_t groups = 1;
    uint32_t affine = 0;                      // 4: the first two constants scale and shift each channel
    uint32_t activation = 0;                  // Act
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(GroupNormLayer) == 80);
}

const TarnOpTypeDescriptor op_desc_groupnorm = op_type<GroupNormLayer, 0x132>(47, copy_five);
const Operator op_group_norm = {"GroupNorm", &op_desc_groupnorm};
}
