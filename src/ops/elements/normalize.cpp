// Normalize: (x − mean) · scale, for up to four channels. Unnormalize undoes it, with the same numbers.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct NormalizeLayer {
    TarnLayer head;
    float mean[4] = {}, scale[4] = {};
    uint32_t reserved[9] = {};
};
#pragma pack(pop)
static_assert(sizeof(NormalizeLayer) == 100 && offsetof(NormalizeLayer, scale) == 48);

struct UnnormalizeLayer : NormalizeLayer {
    UnnormalizeLayer() { reserved[0] = 1; }
};
}

const TarnOpTypeDescriptor op_desc_normalize = op_type<NormalizeLayer, 0xed>(37, copy_four);
const Operator op_normalize = {"Normalize", &op_desc_normalize};

const TarnOpTypeDescriptor op_desc_unnormalize = op_type<UnnormalizeLayer, 0xfa>(41, copy_four);
const Operator op_unnormalize = {"Unnormalize", &op_desc_unnormalize};
}
