// Eltwise on Vulkan: two inputs, or one with a constant for each channel.
#include "ops/elements/eltwise_layer.h"
#include "ops/frame/vulkan/quantised.h"

namespace ops {
namespace {
// Records one compute pass that combines two operands into the output texels. The second operand
// is the second input or, with a single input, the layer's constant vector 0 with one value for
// each output channel. on_vulkan turns away operations and shapes it can't handle before it
// describes the pass, and both kernel records at the end run it.
constexpr uint32_t other_product = 3, last_operation = 6;             // the shader knows the product by this code only

// An operand may be broadcast: its plane, n and d are each 1 or the output's, and its channels
// divide the output's. For 8 output channels, 1 or 4 will do and 3 won't.
bool serves(const VulkanTensor& operand, const VulkanTensor& out) {
    const bool planes_fit = operand.plane() == 1 || (operand.w == out.w && operand.h == out.h);
    return planes_fit && out.c % operand.c == 0 && (operand.n == 1 || operand.n == out.n) &&
           (operand.d == 1 || operand.d == out.d);
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const EltwiseLayer& l = layer.parameters<EltwiseLayer>();
    require(layer.inputs() <= 2 && l.operation <= last_operation, tarn_unsupported);
    require(l.operation < last_operation || !is_quantised(layer.type) || !layer.recording, tarn_unsupported);
    const VulkanTensor a = layer.in(), out = layer.out();
    const VulkanTensor b = layer.inputs() == 2 ? layer.in(1) : layer.vector(0, out.c);
    require(serves(a, out) && serves(b, out), tarn_bad_argument);
    // Codes 0 and 3 both reach the shader as 3. The third constant tells it that the channel
    // counts differ.
    layer.pass(state,
               {.shader = shader_for(layer, "eltwise"),
                .constants = {l.operation ? l.operation : other_product, l.activation, a.c != b.c},
                .bindings = {a.read(), layer.inputs() == 2 ? b.read() : b.constant(), out.written(),
                             layer.slopes(l.activation, out.c).constant()},
                .words = {a.shape_block(a.slices()), b.planes(b.slices()), out.planes(out.slices()), 0, 0,
                          a.zero_point, b.zero_point, out.zero_point, a.scale, b.scale, out.scale,
                          a.c, b.c, out.c, b.d, out.d},
                .global = out.texels(),
                .local = fitted_to_the_shape});
}
}

constexpr VulkanKernel vk_kernel_eltwise = vulkan_kernel<on_vulkan, 0x25a, 24>();
constexpr VulkanKernel vk_kernel_eltwise_quant = vulkan_kernel<on_vulkan, 0x41f, 24>();
}
