// Instance norm: (x − mean) / √(variance + epsilon), over each plane.
//
// Its second form multiplies the result by a second input and adds a third, before the activation.
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct InstanceNormLayer {
    TarnLayer head;
    float epsilon = 0;
    uint32_t affine = 0;                      // 4: the first two constants scale and shift each channel
    uint32_t activation = 0;                  // Act
    uint32_t reserved[8] = {};
};
struct InstanceNormMadLayer {
    TarnLayer head;
    uint32_t variant = 0;                     // no kernel knows another
    float epsilon = 0;
    uint32_t affine = 0;
    uint32_t activation = 0;
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(InstanceNormLayer) == 76);
static_assert(sizeof(InstanceNormMadLayer) == 80);
}

const TarnOpTypeDescriptor op_desc_instancenorm = op_type<InstanceNormLayer, 0xce>(35, copy_four);
const Operator op_instance_norm = {"InstanceNorm", &op_desc_instancenorm};

const TarnOpTypeDescriptor op_desc_instance_norm_mad =
    op_type<InstanceNormMadLayer, 0x347>(105, with_tensors<{3}, {1}, first_five>);
const Operator op_instance_norm_mad = {"InstanceNormMad", &op_desc_instance_norm_mad};
}
