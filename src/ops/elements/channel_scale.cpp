// Channel scale: multiplies each plane by one element of another input, then adds a third input if there is one.
#include <algorithm>

#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct ChannelScaleLayer {
    TarnLayer head;
    int32_t product_multiplier = 0, addend_multiplier = 0;   // 8-bit data, and
    int32_t shift = 22;                       // the shift after them
    uint32_t activation = 0;                  // Act
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(ChannelScaleLayer) == 80 && offsetof(ChannelScaleLayer, activation) == 44);

int shape(TarnNet* net, uint32_t offset) {
    const Dims a = dims_of(input(net, offset, 0)), b = dims_of(input(net, offset, 1));
    return set_shape(output(net, offset), a.n, a.c, std::max(a.h, b.h), std::max(a.w, b.w));
}
}

const TarnOpTypeDescriptor op_desc_broadcast_mul =
    op_type<ChannelScaleLayer, 0x144>(50, with_tensors<{2, 3}, {1}, shape>);
const Operator op_channel_scale = {"ChannelScale", &op_desc_broadcast_mul};
}
