// Flatten: all elements of an item become its channels.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
using FlattenLayer = BareLayer<69>;

int shape(FlattenLayer&, const Dims& in, TarnTensor& out) {
    return set_shape(out, in.n, extent_product({in.c, in.h, in.w}), 1, 1);
}
}

const TarnOpTypeDescriptor op_desc_flatten = op_type<FlattenLayer, 0x1e>(8, one_to_one<shape>, tarn_op_return_one);
const Operator op_flatten = {"Flatten", &op_desc_flatten};
}
