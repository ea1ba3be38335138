// Layer norm: (x − mean) / √(variance + epsilon), over each row or item. Its constants scale and shift each channel.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct LayerNormLayer {
    TarnLayer head;
    float epsilon = 0;
    uint32_t whole_item = 0;                  // else row by row
    uint32_t activation = 0;                  // Act
    uint32_t reserved[10] = {};
};
#pragma pack(pop)
static_assert(sizeof(LayerNormLayer) == 84);
}

const TarnOpTypeDescriptor op_desc_layernorm = op_type<LayerNormLayer, 0x38a>(115, copy_five);
const Operator op_layer_norm = {"LayerNorm", &op_desc_layernorm};
}
