// Reduction: the mean, sum, largest or smallest value along the channels, or along H, W or both.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct ReductionLayer {
    TarnLayer head;
    uint32_t kind = 0;                        // 0 mean, 1 sum, 5 largest, 6 smallest
    uint32_t reduces[5] = {};                 // 1 for each axis that goes: N, C, H, W, or N, C, D, H, W of a volume
    uint32_t reserved[9] = {};
};
#pragma pack(pop)
static_assert(sizeof(ReductionLayer) == 92);

int shape(ReductionLayer& l, const Dims& in, TarnTensor& out) {
    Dims goes = {};
    for (size_t axis = 0; axis < dimensions; ++axis) {
        if (l.reduces[axis] > 1) return tarn_bad_argument;
        goes[in.is_volume() ? size_t(volume_axes[axis]) : axis] = l.reduces[axis];
    }
    const bool channels = goes.c, places = goes.h || goes.w;
    if (goes.n || goes.d || channels == places) return tarn_bad_argument;
    return set_five(out, {in.n, goes.c ? 1 : in.c, goes.h ? 1 : in.h, goes.w ? 1 : in.w, in.d});
}
}

const TarnOpTypeDescriptor op_desc_reduction = op_type<ReductionLayer, 0xe8>(36, one_to_one<shape>);
const Operator op_reduction = {"Reduction", &op_desc_reduction};
}
