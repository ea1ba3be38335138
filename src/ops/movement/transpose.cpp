// Transpose: puts the axes N, C, H, W, or those of a volume, into another order.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct TransposeLayer {
    TarnLayer head;
    uint32_t reserved[2] = {};
    uint32_t order[5] = {};                   // the input's axis for each of the output's; of four, the last is 0
    uint32_t reserved2 = 0;
    uint32_t extents[4] = {};                 // of the blocks that a stored model has moved in a volume of floats
    uint32_t reserved3[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(TransposeLayer) == 112 && offsetof(TransposeLayer, extents) == 64);

// 4 or 5; 0: neither. An order of five axes holds one 0, an order of four a second one.
size_t axis_count(const TransposeLayer& l) {
    int zeros = 0;
    for (size_t k = 0; k < dimensions; ++k) zeros += l.order[k] == 0;
    return zeros == 1 ? 5 : zeros == 2 ? 4 : 0;
}

int shape(TransposeLayer& l, const Dims& in, TarnTensor& out) {
    const size_t axes = axis_count(l);
    if (!axes) return tarn_bad_argument;
    const auto dimension = [&](size_t axis) { return axes == 5 ? size_t(volume_axes[axis]) : axis; };
    Dims turned = in;
    for (size_t k = 0; k < axes; ++k) {
        if (l.order[k] >= axes) return tarn_bad_argument;
        turned[dimension(k)] = in[dimension(l.order[k])];
    }
    return axes == 5 ? set_five(out, turned) : set_four(out, turned);
}
}

const TarnOpTypeDescriptor op_desc_transpose = op_type<TransposeLayer, 0x8b>(27, one_to_one<shape>);
const Operator op_transpose = {"Transpose", &op_desc_transpose};
}
