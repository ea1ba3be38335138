// Upsample: repeats each sample a whole number of times along H and W, or along D too.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct UpsampleLayer {
    TarnLayer head;
    float scale = 1;                          // multiplies floats and halves
    int32_t factor = 2;
    uint32_t reserved[8] = {};
};
struct Upsample3dLayer {
    TarnLayer head;
    int32_t factor_d = 1, factor_w = 1, factor_h = 1;
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(UpsampleLayer) == 72);
static_assert(sizeof(Upsample3dLayer) == 76);

int shape(UpsampleLayer& l, const Dims& in, TarnTensor& out) {
    return set_shape(out, in.n, in.c, in.h * l.factor, in.w * l.factor);
}

int shape3d(Upsample3dLayer& l, const Dims& in, TarnTensor& out) {
    return set_five(out, {in.n, in.c, in.h * l.factor_h, in.w * l.factor_w, in.d * l.factor_d});
}
}

const TarnOpTypeDescriptor op_desc_type19 = op_type<UpsampleLayer, 0x37>(19, one_to_one<shape>);
const Operator op_upsample = {"Upsample", &op_desc_type19};

const TarnOpTypeDescriptor op_desc_upsample3d = op_type<Upsample3dLayer, 0x1b8>(56, one_to_one<shape3d>);
const Operator op_upsample3d = {"Upsample3D", &op_desc_upsample3d};
}
