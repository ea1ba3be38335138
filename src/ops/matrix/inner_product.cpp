// Inner product: each output is a weighted sum over a whole item, or over one row.
//
// The constants are the weights, the bias if there is one, and PReLU's slopes.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct InnerProductLayer {
    TarnLayer head;
    int32_t multiplier = 0, shift = 0;        // 8-bit data
    int32_t num_output = 1;                   // of a row
    uint32_t has_bias = 0;
    uint32_t reserved = 1;
    int32_t out_c = 1, out_h = 1, out_w = 1;   // of a whole item
    uint32_t activation = 0;                  // Act
    int32_t row_width = 0;                    // an input of this width is taken row by row
    uint32_t reserved2[6] = {};
};
#pragma pack(pop)
static_assert(sizeof(InnerProductLayer) == 96 && offsetof(InnerProductLayer, activation) == 64);

int shape(InnerProductLayer& l, const Dims& in, TarnTensor& out) {
    if (in.w == l.row_width) return set_shape(out, in.n, in.c, in.h, l.num_output);
    return set_shape(out, in.n, l.out_c, l.out_h, l.out_w);
}
}

const TarnOpTypeDescriptor op_desc_innerproduct = op_type<InnerProductLayer, 0x3>(5, one_to_one<shape>);
const Operator op_inner_product = {"InnerProduct", &op_desc_innerproduct};
}
