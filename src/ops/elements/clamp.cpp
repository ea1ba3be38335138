// Clamp: keeps each channel between two bounds. The first constant holds the upper ones, the second the lower.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
const TarnOpTypeDescriptor op_desc_clamp =
    op_type<BareLayer<64>, 0x129>(44, with_tensors<{1}, one_or_more, first_four>);
const Operator op_clamp = {"Clamp", &op_desc_clamp};
}
