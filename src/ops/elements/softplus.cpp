// Softplus: log(1 + exp(x)).
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
const TarnOpTypeDescriptor op_desc_softplus = op_type<BareLayer<64>, 0x139>(49, copy_four);
const Operator op_softplus = {"Softplus", &op_desc_softplus};
}
