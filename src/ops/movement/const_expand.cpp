// Constant expand: appends channels that hold one value.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct ConstExpandLayer {
    TarnLayer head;
    float value = 0;
    int32_t channels = 1;
    uint32_t axis = 0;                        // has to be C
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(ConstExpandLayer) == 76);

int shape(ConstExpandLayer& l, const Dims& in, TarnTensor& out) {
    if (l.axis != dim_c) return tarn_unsupported;
    return set_five(out, {in.n, in.c + l.channels, in.h, in.w, in.d});
}
}

const TarnOpTypeDescriptor op_desc_const_expand =
    op_type<ConstExpandLayer, 0x1bc>(58, with_tensors<one_or_more, {1}, first_to_first<shape>>);
const Operator op_const_expand = {"ConstExpand", &op_desc_const_expand};
}
