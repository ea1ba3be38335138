// Inner product on Vulkan. Over a whole item, its weights are those of a window as large as the input's plane.
#include <cstdio>

#include "engine/vulkan/context.h"
#include "ops/frame/vulkan/weights.h"
#include "ops/matrix/inner_product_layer.h"

namespace ops {
namespace {
// Gives the weights the shape that on_vulkan later expects. The output's layout is settled here
// too, and the input has to be in the same one.
void pack_like_a_window(Finishing& f) {
    const Shape in = shape_of(f.in());
    Shape& weights = f.constants[0].shape;
    if (f.in().layout != TarnLayout::nchw) {
        std::puts("Unsupported data layout in InnerProduct Op!");
        throw Fault(tarn_unsupported);
    }
    f.out().layout = TarnLayout::nchw;
    // The flat terms of a whole item get back the input's extents: {10, 392} over an input of 8 x
    // 7 x 7 becomes {10, 8, 7, 7}. Weights for rows keep their two extents.
    if (in.w != f.parameters<InnerProductLayer>().row_width) {
        require(weights.elements() == size_t(weights.n) * in.elements() / size_t(in.n), tarn_bad_argument);
        weights = {weights.n, in.c, in.h, in.w};
    }
    pack_weights(f.constants[0], WeightOrder::input_outside);
}

void vk_constants_to_half(Finishing& f) {
    for (Constant& constant : f.constants)
        if (f.out().type == DataType::f16 && constant.type == DataType::f32) constant.store_as(DataType::f16);
}

void vk_innerproduct_pack_weights(Finishing& f) {
    // Halves come first, so that packing works on the values as they will be stored. They are made
    // even where no weights are left to pack.
    vk_constants_to_half(f);
    if (has_weights_to_pack(f)) pack_like_a_window(f);
}

// The constants keep their types here. The bias is settled after the weights have been packed.
void vk_innerproduct_quant_pack_weights(Finishing& f) {
    if (!has_weights_to_pack(f)) return;
    pack_like_a_window(f);
    if (f.parameters<InnerProductLayer>().has_bias) settle_whole_bias(f);
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const InnerProductLayer l = layer.parameters<InnerProductLayer>();
    const VulkanTensor in = layer.in(), out = layer.out();
    require(in.d == 1 && out.d == 1, tarn_unsupported);
    const Shape from = in.shape(), to = out.shape();
    // `whole` means whole numbers here, not a whole item: it picks the quantised shader, for rows
    // and items alike.
    const bool per_row = from.w == l.row_width, whole = is_quantised(layer.type);
    require(from.n == to.n && (!per_row || (from.c == to.c && from.h == to.h)), tarn_bad_argument);
    const Shape shape = per_row ? Shape{to.w, from.w}
                                : Shape{int32_t(capped_product(out.c, out.h, out.w)), from.c, from.h, from.w};
    const VulkanWeights constants(layer, shape, 1, l.has_bias, l.activation);

    const VulkanTensor& weights = constants.weights;
    const uint32_t edge = tarn_vk_max_image_dim3d();
    // Weights too large for a 3D image go to the 2D shader, unless they are quantised. With an
    // edge of 2048, weights with a plane of 1 and an n of 4096 do. Where images are used, the
    // weights have to be flat in just that case, or shader and memory wouldn't match.
    const bool beyond_3d = weights.c > edge || (weights.plane() == 1 && weights.n > edge);
    require(!tarn_vk_uses_images() || constants.is_flat() == (beyond_3d && !whole), tarn_bad_argument);
    layer.pass(state, {.shader = whole       ? "innerproduct_quant"
                                 : beyond_3d ? "innerproduct_2d"
                                             : "innerproduct",
                       .constants = {in.w, in.h, 1, 1, 1, 1, l.has_bias, l.activation, 0, 0, per_row},
                       .bindings = constants.bindings(in, out),
                       .words = {in.shape_block(in.blocks()), out.shape_block(out.blocks()), out.n,
                                 whole ? constants.quantisations(in, out) : VulkanWords(), in.c, weights.n},
                       .global = out.texels(),
                       .local = fitted_to_the_shape});
}
}

constexpr VulkanKernel vk_kernel_innerproduct = vulkan_kernel<on_vulkan, 0x257, 24>({vk_innerproduct_pack_weights});
constexpr VulkanKernel vk_kernel_innerproduct_quant =
    vulkan_kernel<on_vulkan, 0x422, 24>({vk_innerproduct_quant_pack_weights});
}
