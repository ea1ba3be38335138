// Dequantise: bytes become floats, by their tensor's scale and zero point.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
const TarnOpTypeDescriptor op_desc_dequantize = op_type<BareLayer<64>, 0x29>(13, copy_five);
const Operator op_dequantize = {"Dequantize", &op_desc_dequantize};
}
