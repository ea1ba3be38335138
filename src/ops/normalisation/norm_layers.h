// The layers of the four norms, as models store them.
//
// Each computes (x − mean) / √(variance + epsilon), with the variance over n; then scales and shifts each channel; then
// activates. The constants are the scales and shifts, if there are any, and PReLU's slopes.
#pragma once
#include "common/check.h"
#include "ops/normalisation/normalisation.h"

namespace ops {
constexpr uint32_t scaled_and_shifted = 4;    // as `affine`

#pragma pack(push, 1)
struct InstanceNormLayer {
    TarnLayer head;
    float epsilon = 0;
    uint32_t affine = 0;
    uint32_t activation = 0;                  // Act, as in the others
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
struct GroupNormLayer {
    TarnLayer head;
    float epsilon = 0;
    int32_t groups = 1;
    uint32_t affine = 0;
    uint32_t activation = 0;
    uint32_t reserved[8] = {};
};
struct LayerNormLayer {                       // always has scales and shifts
    TarnLayer head;
    float epsilon = 0;
    uint32_t whole_item = 0;                  // else row by row
    uint32_t activation = 0;
    uint32_t reserved[10] = {};
};
#pragma pack(pop)
static_assert(sizeof(InstanceNormLayer) == 76 && sizeof(InstanceNormMadLayer) == 80);
static_assert(sizeof(GroupNormLayer) == 80 && sizeof(LayerNormLayer) == 84);

extern const struct ClRecord cl_kernel_instancenorm, cl_kernel_instancenorm_b, cl_kernel_mad_in, cl_kernel_layernorm;
extern const struct VulkanKernel vk_kernel_instancenorm, vk_kernel_instancenorm_mad, vk_kernel_groupnorm,
    vk_kernel_layernorm;

// Adds a norm of the description's first input. `fill` writes what the options don't say.
template <class Layer, class Fill>
Tensor add_norm(NetBuilder& b, const Operator& op, LayerDescription layer, const NormOptions& o, Fill&& fill) {
    require(o.scales.size() == o.shifts.size(), tarn_bad_argument);
    const Role role = is_quantised(b.record(layer.inputs[0]).type) ? Role::single : Role::like_data;
    if (!o.scales.empty()) layer.constants = {by_channel(role, o.scales), by_channel(role, o.shifts)};
    if (o.act == Act::prelu) layer.constants.push_back(by_channel(role, o.slopes));
    return b.add<Layer>(op, std::move(layer), [&](Layer& l) {
        l.epsilon = o.epsilon;
        l.activation = uint32_t(o.act);
        if constexpr (requires { l.affine; }) l.affine = o.scales.empty() ? 0 : scaled_and_shifted;
        fill(l);
    });
}
}
