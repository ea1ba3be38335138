// Depth to space: b · b channels become one that is b times as high and wide.
#include "ops/frame/copy.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/movement.h"
#include "ops/movement/rearrange_vulkan.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Rearranges groups of block · block channels into square blocks in space. The shape rule checks
// the block and divides the channels, and each kernel then maps a channel to its place in a block
// by one of two orders. The CPU makes one strided copy for each place, while the GPU kernels get
// the block and the order as arguments. With the channels sorted by place, the CPU takes blocks of
// 2 only.
struct DepthToSpaceLayer {
    TarnLayer head;
    uint32_t reserved = 0;
    uint32_t block = 0;
    uint32_t mode = 0;                // 0 or 1
    uint32_t order = 0;               // DepthOrder
    uint32_t reserved2[7] = {};
};
#pragma pack(pop)
static_assert(sizeof(DepthToSpaceLayer) == 76);

int shape(DepthToSpaceLayer& l, const Dims& in, TarnTensor& out) {
    constexpr int64_t largest_block = INT16_MAX;          // its square is an int
    const int64_t b = l.block;
    // The order of the tests matters: a block of 0 is refused before the remainder divides by its
    // square. A block of 2 accepts 12 channels, but not 10.
    if (l.mode > 1 || b < 1 || b > largest_block || in.c % (b * b)) return tarn_bad_argument;
    // With a block of 2, 12 channels of 4 × 5 become 3 channels of 8 × 10.
    return set_shape(out, in.n, in.c / (b * b), in.h * b, in.w * b);
}

int run(TarnNet* net, uint32_t, uint32_t offset) {
    const DepthToSpaceLayer& l = *at<DepthToSpaceLayer>(net, offset);
    const bool blocks_first = DepthOrder(l.order) == DepthOrder::blocks_first;
    // This also refuses an order number that is neither of the two.
    if (blocks_first ? l.block != 2 : DepthOrder(l.order) != DepthOrder::channels_first) return tarn_unsupported;
    return move_as<float, Half>(net, offset, {}, [&](const TensorView& in, const TensorView& out) {
        const int b = int(l.block), channels = out.shape.c;
        // Places count row by row, and the output is written with a step of b in both directions.
        // With b = 2 and 12 channels, place 3 starts at row 1, column 1. It reads channels 9 to 11
        // if blocks come first, else channels 3, 7 and 11.
        for (int place = 0; place < b * b; ++place)
            copy(blocks_first ? in.part(dim_c, place * channels, channels) : in.part(dim_c, place, channels, b * b),
                 out.part(dim_h, place / b, in.shape.h, b).part(dim_w, place % b, in.shape.w, b));
        return tarn_ok;
    });
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const DepthToSpaceLayer& l = layer.parameters<DepthToSpaceLayer>();
    const VulkanTensor in = layer.in(), out = layer.out();
    require(DepthOrder(l.order) <= DepthOrder::channels_first && in.d == 1 && out.d == 1, tarn_unsupported);
    require(l.block > 0, tarn_bad_argument);
    VulkanMove move = {.shader = shader_for(layer, "depth_to_space"),
                       .constants = {l.block, l.order},
                       .words = {in.w, in.h, in.blocks(), out.w, out.h, out.c}};
    // The words have to match the shader that was picked: quantised data keeps the six above,
    // other types send both extents and fit the local size to the shape.
    if (!is_quantised(layer.type)) move.words = both_extents(in, out), move.local = fitted_to_the_shape;
    move_on_vulkan(layer, state, move);
}

void on_opencl(ClLayer& l) {
    const DepthToSpaceLayer& p = l.parameters<DepthToSpaceLayer>();
    const int32_t block = int32_t(p.block), order = int32_t(p.order);
    // A block of 2 has a kernel of its own. Both take the same arguments, so the block is passed
    // even where the name implies it.
    const char* const name = block == 2 ? "depth2space" : "depth2space_common";
    if (const ClPass pass = l.pass(l.state<ClState<204>>().kernel, name)) {
        const ClTensor in = l.in(), out = l.out();
        require(in.d == 1 && out.d == 1 && DepthOrder(p.order) <= DepthOrder::channels_first, tarn_unsupported);
        pass.bind(out, {in, out, Int8{in.c, in.pitch, in.plane, out.c, out.pitch, out.plane, order, block}});
    }
}
}

const TarnOpTypeDescriptor op_desc_depth_to_space = op_type<DepthToSpaceLayer, 0x8d>(28, one_to_one<shape>);
const TarnKernelRecord cpu_kernel_depth_to_space = cpu_kernel<KernelState<9>, 0x1cb>(run);
const ClRecord cl_kernel_depth_to_space = cl_record<ClState<204>, 0x115>(on_opencl);
const VulkanKernel vk_kernel_depth_to_space = vulkan_kernel<on_vulkan, 0x39c, 56>();
const VulkanKernel vk_kernel_depth_to_space_quant = vulkan_kernel<on_vulkan, 0x426, 56>();
const Operator op_depth_to_space = {
    "DepthToSpace", &op_desc_depth_to_space, {&cpu_kernel_depth_to_space}, {&cl_kernel_depth_to_space},
    {&vk_kernel_depth_to_space, &vk_kernel_depth_to_space_quant}};

Tensor depth_to_space(NetBuilder& b, Tensor x, int block, DepthOrder order) {
    const LayerDescription layer = {.inputs = {x}, .passes_range = true};
    return b.add<DepthToSpaceLayer>(op_depth_to_space, layer, [&](DepthToSpaceLayer& l) {
        // A negative block turns into a huge unsigned number, which the shape rule refuses as
        // above its largest.
        l.block = uint32_t(block);
        l.order = uint32_t(order);
    });
}
}
