// The hyperbolic tangent.
#include "ops/elements/curve.h"
#include "ops/elements/elements.h"
#include "ops/elements/map_opencl.h"
#include "ops/elements/map_vulkan.h"
#include "ops/frame/exponential.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
int run(TarnNet* net, uint32_t, uint32_t layer) {
    return run_curve(net, layer, tarn_bad_argument, [](Lanes x) {
        // Dividing sinh by cosh and multiplying both by exp(x) leaves a single exponential to work
        // out. For x = 0.5 the power is about 2.718, and 1.718 / 3.718 is about 0.462.
        const Lanes power = exponential(2 * x);
        return (power - 1) / (power + 1);
    });
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    map_on_vulkan(layer, state, {.shader = "tanh", .words = map_extents(layer.out())});
}

// Serves the finishing hook, which wants a function of one double; run keeps its own form for
// vectors.
double exact(double x) { return std::tanh(x); }

void on_opencl(ClLayer& l) { map_on_opencl(l, "tanh"); }
}

const TarnOpTypeDescriptor op_desc_tanh = op_type<CurveLayer, 0x126>(43, copy_four);
const TarnKernelRecord cpu_kernel_tanh = cpu_kernel<KernelState<9>, 0x268>(run);
const ClRecord cl_kernel_tanh = cl_record<ClMapState, 0x128>(on_opencl);
const VulkanKernel vk_kernel_tanh = vulkan_kernel<on_vulkan, 0x395, 56>();
// One Vulkan record fills both places, and on_vulkan names the same shader for either.
const Operator op_tanh = {
    "TanH", &op_desc_tanh, {&cpu_kernel_tanh, &cpu_kernel_tanh}, {&cl_kernel_tanh}, {&vk_kernel_tanh, &vk_kernel_tanh}};

Tensor tanh(NetBuilder& b, Tensor x) { return b.add_layer(op_tanh, {.inputs = {x}, .finish = write_table<exact>})[0]; }
}
