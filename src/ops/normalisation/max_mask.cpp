// Maximum mask: marks, at each place, every channel that holds the largest value.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
const TarnOpTypeDescriptor op_desc_max_mask = op_type<BareLayer<68>, 0x1cf>(60, copy_five);
const Operator op_max_mask = {"MaxMask", &op_desc_max_mask};
}
