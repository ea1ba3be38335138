// Space to depth: each block of b x b samples becomes b · b channels.
#include "ops/frame/copy.h"
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/movement.h"
#include "ops/movement/rearrange_vulkan.h"
#include "ops/movement/reindex.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Moves each block of b x b samples into the channels of one place in a smaller image, on the CPU,
// OpenCL or Vulkan. The packed layer is what they share: space_to_depth fills in the block and the
// order, shape derives the output's extents from the block, and each back end reads both again
// when it runs. shape doesn't look at the order, so every back end checks it before it moves a
// sample.
struct SpaceToDepthLayer {
    TarnLayer head;
    uint32_t reserved = 0;
    int32_t block = 1;
    uint32_t mode = 0;                        // there is no other
    uint32_t order = 0;                       // DepthOrder
    uint32_t reserved2[7] = {};
};
#pragma pack(pop)
static_assert(sizeof(SpaceToDepthLayer) == 76 && offsetof(SpaceToDepthLayer, order) == 44);

// Height and width must be whole multiples of the block, so that no sample is left over. With a
// block of 2, 1 x 3 x 4 x 6 becomes 1 x 12 x 2 x 3.
int shape(SpaceToDepthLayer& l, const Dims& in, TarnTensor& out) {
    const int64_t b = l.block;
    if (l.mode || b < 1 || in.h % b || in.w % b) return tarn_bad_argument;
    return set_shape(out, in.n, extent_product({in.c, b, b}), in.h / b, in.w / b);
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const SpaceToDepthLayer& l = *at<SpaceToDepthLayer>(net, layer);
    // Bytes are turned away here, since the types given to move_as below are only float and Half.
    if (input(net, layer).type == DataType::u8) return tarn_unsupported;
    const Demands demands = {.other_type = tarn_bad_argument};
    return move_as<float, Half>(net, layer, demands, [&](const TensorView& in, const TensorView& out) {
        if (DepthOrder(l.order) > DepthOrder::channels_first) return tarn_bad_argument;
        const bool blocks_first = DepthOrder(l.order) == DepthOrder::blocks_first;
        const int b = l.block, channels = in.shape.c;
        // A place is a position in the block: row place / b, column place % b. Each pass takes
        // every b-th row and column from there on, for all channels at once. With b = 2 and 3
        // channels, place 3 is row 1, column 1; it fills channels 9 to 11 if blocks come first,
        // otherwise channels 3, 7 and 11.
        for (int place = 0; place < b * b; ++place)
            copy(in.part(dim_h, place / b, out.shape.h, b).part(dim_w, place % b, out.shape.w, b),
                 blocks_first ? out.part(dim_c, place * channels, channels) : out.part(dim_c, place, channels, b * b));
        return tarn_ok;
    });
}

void on_opencl(ClLayer& l) {
    const SpaceToDepthLayer& p = l.parameters<SpaceToDepthLayer>();
    // Both kernels get the same arguments, the block among them, so only the name depends on its
    // size.
    const char* const name = p.block == 2 ? "space2depth" : "space2depth_common";
    reindex(l, name, [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        require(in.d == 1 && out.d == 1 && DepthOrder(p.order) <= DepthOrder::channels_first, tarn_bad_argument);
        pass.bind(out, {in, out, Int8{in.c, in.pitch, in.plane, out.c, out.pitch, out.plane, int32_t(p.order), p.block},
                        geometry(out)});
    });
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const SpaceToDepthLayer l = layer.parameters<SpaceToDepthLayer>();
    const VulkanTensor in = layer.in(), out = layer.out();
    require(in.d == 1 && out.d == 1, tarn_unsupported);
    // shape has checked the block, but the order comes unchecked from the layer and goes to the
    // shader as a constant.
    require(DepthOrder(l.order) <= DepthOrder::channels_first && l.block > 0, tarn_bad_argument);
    move_on_vulkan(layer, state,
                   {.shader = "space_to_depth", .constants = {l.block, l.order}, .words = both_extents(in, out)});
}
}

const TarnOpTypeDescriptor op_desc_space_to_depth = op_type<SpaceToDepthLayer, 0xc0>(29, one_to_one<shape>);
const TarnKernelRecord cpu_kernel_space_to_depth = cpu_kernel<KernelState<9>, 0x412>(run);
const ClRecord cl_kernel_space_to_depth = cl_record<ClMoveState, 0x123>(on_opencl);
const VulkanKernel vk_kernel_space_to_depth = vulkan_kernel<on_vulkan, 0x39e, 56>();
const Operator op_space_to_depth = {
    "SpaceToDepth", &op_desc_space_to_depth, {&cpu_kernel_space_to_depth}, {&cl_kernel_space_to_depth},
    {&vk_kernel_space_to_depth, &vk_kernel_space_to_depth}};

Tensor space_to_depth(NetBuilder& b, Tensor x, int block, DepthOrder order) {
    const LayerDescription layer = {.inputs = {x}, .passes_range = true};
    return b.add<SpaceToDepthLayer>(op_space_to_depth, layer, [&](SpaceToDepthLayer& l) {
        l.block = block;
        l.order = uint32_t(order);
    });
}
}
