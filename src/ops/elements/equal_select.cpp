// Equal select: the first input where it equals the second, else 0.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
const TarnOpTypeDescriptor op_desc_type59 = op_type<BareLayer<64>, 0x1cc>(59, with_tensors<{2}, {1}, first_five>);
const Operator op_equal_select = {"EqualSelect", &op_desc_type59};
}
