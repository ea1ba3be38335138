// Gather: takes the elements of the first input whose places along one axis the second input names.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct GatherLayer {
    TarnLayer head;
    uint32_t axis = dim_n;
    TarnLayout order = TarnLayout::nchw;      // nhwc: C, H and W of the result take the extents of W, C and H
    uint32_t index_form = 0;                  // 1: a list, one for each place along the axis; else one for each output
    uint32_t reserved[7] = {};
};
#pragma pack(pop)
static_assert(sizeof(GatherLayer) == 72);

int shape(TarnNet* net, uint32_t offset) {
    const GatherLayer& l = *at<GatherLayer>(net, offset);
    const Dims indices = dims_of(input(net, offset, 1));
    Dims taken = dims_of(input(net, offset, 0));
    if (taken.is_volume() || indices.is_volume() || l.axis >= dimensions) return tarn_bad_argument;
    taken[l.axis] = indices[l.axis];
    if (l.order == TarnLayout::nhwc) taken = {taken.n, taken.w, taken.c, taken.h, taken.d};
    return set_five(output(net, offset), taken);
}
}

const TarnOpTypeDescriptor op_desc_type111 = op_type<GatherLayer, 0x371>(111, with_tensors<{2}, {1}, shape>);
const Operator op_gather = {"Gather", &op_desc_type111};
}
