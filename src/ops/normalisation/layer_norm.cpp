// Layer norm: (x − mean) / √(variance + epsilon), over each row or item. Its constants scale and shift each channel.
#include "ops/frame/opencl/record.h"
#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/normalisation/norm_layers.h"
#include "ops/operators.h"

namespace ops {
const TarnOpTypeDescriptor op_desc_layernorm = op_type<LayerNormLayer, 0x38a>(115, copy_five);
const Operator op_layer_norm = {"LayerNorm", &op_desc_layernorm, {}, {&cl_kernel_layernorm}, {&vk_kernel_layernorm}};

Tensor layer_norm(NetBuilder& b, Tensor x, NormOver over, NormOptions options) {
    const std::vector<float> ones(size_t(b.shape(x).c), 1), zeros(ones.size());
    if (options.scales.empty() && options.shifts.empty()) options.scales = ones, options.shifts = zeros;
    return add_norm<LayerNormLayer>(b, op_layer_norm, {{x}}, options,
                                    [&](LayerNormLayer& l) { l.whole_item = over == NormOver::item; });
}
}
