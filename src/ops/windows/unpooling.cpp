// Max unpooling: puts each value of the first input at the place in its plane that the second names. The rest is 0.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct UnpoolingLayer {
    TarnLayer head;
    int32_t stride_h = 0, stride_w = 0;       // the output is so many times the input,
    int32_t trim_h = 0, trim_w = 0;           // less these,
    int32_t out_h = 0, out_w = 0;             // unless both of these are given
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(UnpoolingLayer) == 88);

int shape(UnpoolingLayer& l, const Dims& in, TarnTensor& out) {
    if (l.out_h > 0 && l.out_w > 0) return set_shape(out, in.n, in.c, l.out_h, l.out_w);
    return set_shape(out, in.n, in.c, in.h * l.stride_h - l.trim_h, in.w * l.stride_w - l.trim_w);
}
}

const TarnOpTypeDescriptor op_desc_type45 =
    op_type<UnpoolingLayer, 0x12b>(45, with_tensors<{2}, one_or_more, first_to_first<shape>>);
const Operator op_unpooling = {"Unpooling", &op_desc_type45};
}
