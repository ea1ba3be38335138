// Gman: the largest of several lines a · x + b. Each channel has its own.
//
// The two constants hold all a and all b, channel after channel.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct GmanLayer {
    TarnLayer head;
    int32_t lines = 0;                        // of all channels together
    uint32_t reserved[9] = {};
};
#pragma pack(pop)
static_assert(sizeof(GmanLayer) == 72);
}

const TarnOpTypeDescriptor op_desc_type53 = op_type<GmanLayer, 0x17c>(53, copy_four);
const Operator op_gman = {"Gman", &op_desc_type53};
}
