// Space to depth: each block of b x b samples becomes b · b channels.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct SpaceToDepthLayer {
    TarnLayer head;
    uint32_t reserved = 0;
    int32_t block = 1;
    uint32_t mode = 0;                        // there is no other
    uint32_t order = 0;                       // DepthOrder
    uint32_t reserved2[7] = {};
};
#pragma pack(pop)
static_assert(sizeof(SpaceToDepthLayer) == 76 && offsetof(SpaceToDepthLayer, order) == 44);

int shape(SpaceToDepthLayer& l, const Dims& in, TarnTensor& out) {
    const int64_t b = l.block;
    if (l.mode || b < 1 || in.h % b || in.w % b) return tarn_bad_argument;
    return set_shape(out, in.n, extent_product({in.c, b, b}), in.h / b, in.w / b);
}
}

const TarnOpTypeDescriptor op_desc_space_to_depth = op_type<SpaceToDepthLayer, 0xc0>(29, one_to_one<shape>);
const Operator op_space_to_depth = {"SpaceToDepth", &op_desc_space_to_depth};
}
