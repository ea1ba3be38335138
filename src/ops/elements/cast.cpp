// Cast: floats become 32-bit integers.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct CastLayer {
    TarnLayer head;
    uint32_t target = 0;                      // 4 stands for int32; there is no other
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(CastLayer) == 68);
}

const TarnOpTypeDescriptor op_desc_cast = op_type<CastLayer, 0x27c>(70, copy_five);
const Operator op_cast = {"Cast", &op_desc_cast};
}
