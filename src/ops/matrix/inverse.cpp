// The inverse of each plane, as a square matrix.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
using InverseLayer = BareLayer<64>;

int shape(InverseLayer&, const Dims& in, TarnTensor& out) {
    return in.h == in.w ? set_four(out, in) : tarn_bad_argument;
}
}

const TarnOpTypeDescriptor op_desc_inverse =
    op_type<InverseLayer, 0x42c>(130, with_tensors<{1}, one_or_more, first_to_first<shape>>);
const Operator op_inverse = {"Inverse", &op_desc_inverse};
}
