// Sigmoid: 1 / (1 + exp(−x)).
#include "ops/elements/curve.h"
#include "ops/elements/elements.h"
#include "ops/elements/map_opencl.h"
#include "ops/elements/map_vulkan.h"
#include "ops/frame/exponential.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
void on_opencl(ClLayer& layer) { map_on_opencl(layer, "sigmoid"); }

// Only the output's shape is read, and it is passed for both sides, since the curve leaves the
// shape as it is. shader_for chooses the shader, so both Vulkan records below can share this
// function.
void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const VulkanWords shape = layer.out().shape_block(layer.out().slices());
    map_on_vulkan(layer, state, {.shader = shader_for(layer, "sigmoid"), .words = {shape, shape}});
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    // At 0 this is 1 / (1 + 1) = 0.5. For large x the exponential vanishes and the result nears 1;
    // for very negative x it grows and the result nears 0.
    return run_curve(net, layer, tarn_unsupported, [](Lanes x) { return 1 / (1 + exponential(-x)); });
}

double exact(double x) { return 1 / (1 + std::exp(-x)); }
}

const TarnOpTypeDescriptor op_desc_sigmoid = op_type<CurveLayer, 0x26>(11, copy_five);
const TarnKernelRecord cpu_kernel_sigmoid = cpu_kernel<KernelState<1>, 0x102>(run);
const ClRecord cl_kernel_sigmoid = cl_record<ClMapState, 0x121>(on_opencl);
const VulkanKernel vk_kernel_sigmoid = vulkan_kernel<on_vulkan, 0x37e, 56>();
const VulkanKernel vk_kernel_sigmoid_quant = vulkan_kernel<on_vulkan, 0x429, 56>();
const Operator op_sigmoid = {
    "Sigmoid", &op_desc_sigmoid, {&cpu_kernel_sigmoid, &cpu_kernel_sigmoid}, {&cl_kernel_sigmoid},
    {&vk_kernel_sigmoid, &vk_kernel_sigmoid_quant}};

Tensor sigmoid(NetBuilder& b, Tensor x) {
    // The finishing hook gets the curve in double precision, apart from the vector version in run.
    return b.add_layer(op_sigmoid, {.inputs = {x}, .finish = write_table<exact>})[0];
}
}
