// Flatten: all elements of an item become its channels.
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/movement.h"
#include "ops/movement/rearrange.h"
#include "ops/movement/rearrange_vulkan.h"
#include "ops/movement/reindex.h"
#include "ops/operators.h"

namespace ops {
namespace {
using FlattenLayer = BareLayer<69>;

// Gathers the elements of each item into C and leaves H and W at 1, so 3 channels of 4 × 5 become
// 60. N stays as it is, and D doesn't enter the product. The CPU copies the elements in order, and
// OpenCL goes through the helper for reshapes.
int shape(FlattenLayer&, const Dims& in, TarnTensor& out) {
    return set_shape(out, in.n, extent_product({in.c, in.h, in.w}), 1, 1);
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    return move_as<float, Half, uint8_t>(net, layer, {}, [](const TensorView& in, const TensorView& out) -> int {
        // The copy needs two separate buffers: where the output shares the input's memory, the
        // layer is refused.
        return in.data == out.data ? tarn_unsupported : copy_in_order(in, out);
    });
}

void on_opencl(ClLayer& l) { reshape_on_opencl(l, "reshape_chw"); }

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const VulkanTensor in = layer.in(), out = layer.out();
    // The shader's words carry no depth, so a volume can't be described to it.
    require(in.d == 1, tarn_unsupported);
    // Both shapes go to the shader separately, so their element counts have to agree for each
    // output element to have a source.
    require(in.shape().elements() == out.shape().elements(), tarn_bad_argument);
    move_on_vulkan(layer, state,
                   {.shader = "flatten",
                    .words = {in.w, in.h, in.n, in.blocks(), out.w, out.h, out.n, out.blocks()},
                    .local = by_eight_channels(out)});
}
}

const TarnOpTypeDescriptor op_desc_flatten = op_type<FlattenLayer, 0x1e>(8, one_to_one<shape>, tarn_op_return_one);
const TarnKernelRecord cpu_kernel_flatten = cpu_kernel<KernelState<1>, 0xfc>(run);
const ClRecord cl_kernel_reshape_chw = cl_record<ClMoveState, 0x117>(on_opencl);
const VulkanKernel vk_kernel_flatten = vulkan_kernel<on_vulkan, 0x3b4, 56>();
const Operator op_flatten = {
    "Flatten", &op_desc_flatten, {&cpu_kernel_flatten, &cpu_kernel_flatten}, {&cl_kernel_reshape_chw},
    {&vk_kernel_flatten, &vk_kernel_flatten}};

Tensor flatten(NetBuilder& b, Tensor x) { return b.add_layer(op_flatten, {.inputs = {x}, .passes_range = true})[0]; }
}
