// Cost volume: how alike two inputs are at each place, with a channel for each shift of the second along its rows.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct CostVolumeLayer {
    TarnLayer head;
    uint32_t reserved = 0;
    int32_t step = 0;                         // columns from one shift to the next; counts as at least 1
    int32_t shifts = 0;
    uint32_t reserved2[12] = {};
};
#pragma pack(pop)
static_assert(sizeof(CostVolumeLayer) == 92);

int shape(CostVolumeLayer& l, const Dims& in, TarnTensor& out) { return set_shape(out, in.n, l.shifts, in.h, in.w); }
}

const TarnOpTypeDescriptor op_desc_cost_volume =
    op_type<CostVolumeLayer, 0x37c>(113, with_tensors<{2}, {1}, first_to_first<shape>>);
const Operator op_cost_volume = {"CostVolume", &op_desc_cost_volume};
}
