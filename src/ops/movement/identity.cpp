// Identity: hands its input on.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
const TarnOpTypeDescriptor op_desc_type14 = op_type<BareLayer<68>, 0x2b>(14, copy_four, tarn_op_return_one);
const Operator op_identity = {"Identity", &op_desc_type14};
}
