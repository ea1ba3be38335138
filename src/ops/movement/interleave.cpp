// Interleave: joins tensors like a concat, but takes their channels in turn.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct InterleaveLayer {
    TarnLayer head;
    uint32_t axis = dim_c;
    int32_t multipliers[10] = {};             // of 8-bit inputs, and
    int32_t shift = 22;                       // the shift after them
    uint32_t activation = 0;                  // Act
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(InterleaveLayer) == 116 && offsetof(InterleaveLayer, shift) == 76);

int shape(TarnNet* net, uint32_t offset) {
    const uint32_t axis = at<InterleaveLayer>(net, offset)->axis;
    if (axis >= dimensions) return tarn_bad_argument;
    Dims joined = dims_of(input(net, offset));
    for (uint32_t i = 1; i < input_count(net, offset); ++i) joined[axis] += dims_of(input(net, offset, i))[axis];
    return (axis == dim_d ? set_five : set_four)(output(net, offset), joined);
}
}

const TarnOpTypeDescriptor op_desc_type40 = op_type<InterleaveLayer, 0xf2>(40, with_tensors<one_or_more, {1}, shape>);
const Operator op_interleave = {"Interleave", &op_desc_type40};
}
