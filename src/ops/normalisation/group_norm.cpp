// Group norm: (x − mean) / √(variance + epsilon), over each group of channels of an item.
#include "ops/frame/opencl/record.h"
#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/normalisation/norm_layers.h"
#include "ops/operators.h"

namespace ops {
const TarnOpTypeDescriptor op_desc_groupnorm = op_type<GroupNormLayer, 0x132>(47, copy_five);
const Operator op_group_norm = {
    "GroupNorm", &op_desc_groupnorm, {}, {&cl_kernel_instancenorm_b},
    {&vk_kernel_groupnorm, &vk_kernel_groupnorm}};

Tensor group_norm(NetBuilder& b, Tensor x, int groups, const NormOptions& options) {
    return add_norm<GroupNormLayer>(b, op_group_norm, {{x}}, options, [&](GroupNormLayer& l) { l.groups = groups; });
}
}
