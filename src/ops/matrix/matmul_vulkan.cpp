// Matrix product on Vulkan. A constant operand lies on the device like a tensor.
#include "ops/frame/target.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/matrix/matmul_layer.h"

namespace ops {
namespace {
// So that matrices of one element aren't taken for a vector.
void mark_as_tensor(Finishing& f) {
    if (f.parameters<MatMulLayer>().operands != Operands::inputs && !f.constants.empty())
        f.constants[0].layout = TarnLayout::nchw;
}

VulkanTensor constant_operand(const VulkanLayer& layer) {
    const TarnTensor* const stored = constant(layer.net, layer.layer, 0);
    require(stored, tarn_bad_argument);
    return layer.tensor(0, shape_of(*stored));
}

VulkanWords operand(const VulkanTensor& t) { return {t.n, t.c, t.h, t.w, t.zero_point, t.scale}; }

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const MatMulLayer l = layer.parameters<MatMulLayer>();
    require(l.operands <= Operands::constant_b, tarn_unsupported);
    const bool stored_a = l.operands == Operands::constant_a, stored_b = l.operands == Operands::constant_b;
    const VulkanTensor a = stored_a ? constant_operand(layer) : layer.in(), out = layer.out();
    const VulkanTensor b = stored_b ? constant_operand(layer) : layer.in(stored_a ? 0 : layer.inputs() - 1);
    const bool along_channels = stored_b && a.plane() == 1;
    const Shape left = along_channels ? Shape{a.shape().n, 1, 1, a.shape().c, a.shape().d} : a.shape();
    require(multiplies_to(left, b.shape(), out.shape()) && a.d == 1 && b.d == 1 && out.d == 1, tarn_unsupported);
    layer.pass(state, {.shader = "matmul",
                       .bindings = {stored_a ? a.constant() : a.read(), stored_b ? b.constant() : b.read(),
                                    out.written(), layer.slopes(l.activation, out.c).constant()},
                       .words = {out.w, out.h, out.blocks(), left.w, operand(a), operand(b), out.n, out.zero_point,
                                 out.scale, l.activation, along_channels},
                       .global = out.texels(),
                       .local = by_eight_channels(out)});
}
}

constexpr VulkanKernel vk_kernel_matmul = vulkan_kernel<on_vulkan, 0x3b1, 56>({mark_as_tensor});
}
