// Top k: the largest values along an axis, in falling order. The second output holds their indices.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct TopKLayer {
    TarnLayer head;
    uint32_t axis = dim_n;                    // N, C, H, W, D
    int32_t k = 0;
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(TopKLayer) == 72);

int shape(TarnNet* net, uint32_t offset) {
    const TopKLayer& l = *at<TopKLayer>(net, offset);
    if (l.axis >= dimensions) return tarn_bad_argument;
    Dims kept = dims_of(input(net, offset));
    kept[l.axis] = l.k;
    if (const int status = set_five(output(net, offset, 0), kept)) return status;
    return set_five(output(net, offset, 1), kept);
}
}

const TarnOpTypeDescriptor op_desc_top_k = op_type<TopKLayer, 0x373>(112, with_tensors<{1}, {2}, shape>);
const Operator op_top_k = {"TopK", &op_desc_top_k};
}
