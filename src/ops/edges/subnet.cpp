// Sub-network: hands its inputs to a runtime outside the engine, with a compiled graph that its first constant holds.
//
// No rule knows what that graph gives back: the outputs keep the shapes that the model stores.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct SubnetLayer {
    TarnLayer head;
    uint32_t subtype = 0;                     // 8, 9 and 10 each stand for a runtime
    uint32_t reserved = 0;
    TarnArenaVector reserved_vector = {};
    TarnIndexList reserved_list;
    uint32_t reserved2[6] = {};
};
#pragma pack(pop)
static_assert(sizeof(SubnetLayer) == 84);
}

const TarnOpTypeDescriptor op_desc_subnet = op_type<SubnetLayer, 0x251>(64, tarn_op_return_zero);
const Operator op_subnet = {"SubNetwork", &op_desc_subnet};
}
