// Permute: puts N, C, H and W into another order.
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/movement.h"
#include "ops/movement/rearrange.h"
#include "ops/movement/rearrange_vulkan.h"
#include "ops/movement/reindex.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Counted in elements, not bytes. D has no place here.
struct DenseStrides {
    uint32_t n, c, h, w;
};
struct PermuteLayer {
    TarnLayer head;
    uint32_t order[4] = {dim_n, dim_h, dim_w, dim_c};   // the input's dimension for each of the output's
    DenseStrides in_strides = {}, out_strides = {};   // the shape rule writes these, and
    uint32_t elements = 0;                    // this
    uint32_t axes = 4;                        // entries of the order that count
    uint32_t reserved[9] = {1};
};
#pragma pack(pop)
// The head takes 32 bytes, the order 16, the strides 32 and the elements 4, which puts the axes at
// 84. A field added or moved breaks this layout.
static_assert(sizeof(PermuteLayer) == 124 && offsetof(PermuteLayer, axes) == 84);

// Builds up from the innermost axis, W: extents of 2, 3, 4, 5 in N, C, H, W give strides of 60,
// 20, 5, 1.
DenseStrides dense_strides(const Dims& dims) {
    const uint32_t row = uint32_t(dims.w), plane = row * uint32_t(dims.h);
    return {plane * uint32_t(dims.c), plane, row, 1};
}

// Each entry is checked before it serves as an index. The default order N, H, W, C turns 1, 3, 4,
// 5 into 1, 4, 5, 3. All four entries are read here, whatever number counts.
int shape(PermuteLayer& l, const Dims& in, TarnTensor& out) {
    if (l.axes > 4) return tarn_bad_argument;
    Dims permuted = in;
    for (size_t k = 0; k < 4; ++k) {
        if (l.order[k] > dim_w) return tarn_bad_argument;
        permuted[k] = in[l.order[k]];
    }
    l.in_strides = dense_strides(in);
    l.out_strides = dense_strides(permuted);
    // The stride of N is the size of one item, so 60 times an N of 2 makes 120.
    l.elements = l.out_strides.n * uint32_t(permuted.n);
    return set_four(out, permuted);
}

// N stays. What the entries that count leave open follows in the input's order, and an axis named twice moves nothing.
AxisSources order_on_cpu(const PermuteLayer& l) {
    std::array order = {dim_n, dim_c, dim_h, dim_w, dim_d};
    if (l.axes < 2 || l.axes > 4) return order;
    // With only two entries given, the third is the first of C and H that is still free: W as
    // second gives N, W, C, H.
    const uint32_t second = l.order[1], third = l.axes > 2 ? l.order[2] : uint32_t(second == dim_c ? dim_h : dim_c);
    const auto may_move = [](uint32_t axis) { return axis >= dim_c && axis <= dim_w; };
    if (!may_move(second) || !may_move(third) || second == third) return order;
    // The sum less the two chosen axes is the one left over, which holds only because equal axes
    // were turned away above.
    constexpr uint32_t all_three = dim_c + dim_h + dim_w;
    return {dim_n, Dimension(second), Dimension(third), Dimension(all_three - second - third), dim_d};
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const PermuteLayer& l = *at<PermuteLayer>(net, layer);
    // order_on_cpu() doesn't look at the first entry, so an order that moves N has to be refused
    // here. Without any entries nothing moves.
    if (l.axes > 0 && l.order[0] != dim_n) return tarn_unsupported;
    return move_as<float, Half, uint8_t>(net, layer, {}, [&](const TensorView& in, const TensorView& out) {
        // The order worked out here must lead to the extents the output already has; otherwise
        // copy_exactly() returns an error and nothing is copied.
        return copy_exactly(in.permuted(order_on_cpu(l)), out);
    });
}

AxisOrder order_on_gpus(const PermuteLayer& l) {
    const std::array completed = order_on_cpu(l);
    AxisOrder order = {};
    // Four entries go on unchanged, even if they move N. A shorter order is completed as on the
    // CPU, so both callers can pass 4 as the count.
    for (size_t k = 0; k < 4; ++k) order[k] = l.axes == 4 ? +l.order[k] : uint32_t(completed[k]);
    return order;
}

void on_opencl(ClLayer& l) { permute_on_opencl(l, order_on_gpus(l.parameters<PermuteLayer>()), 4); }

#pragma pack(push, 1)
struct VulkanPermuteState {
    Word tag;
    VulkanPipeline pipeline;
    uint32_t order;
    TarnVkSize local;

    void list(VulkanHandles each) { each(pipeline); }
};
#pragma pack(pop)

void on_vulkan(const VulkanLayer& layer, VulkanPermuteState& state) {
    const VulkanTensor in = layer.in(), out = layer.out();
    // order_word() checks the order against both shapes and throws before a pass is made.
    state.order = order_word(layer, order_on_gpus(layer.parameters<PermuteLayer>()), 4);
    const VulkanMove move = {
        .shader = "permute", .words = {both_extents(in, out), +state.order}, .local = by_eight_channels(out)};
    layer.pass(state.pipeline, state.local, move_pass(in, out, move));
}
}

const TarnOpTypeDescriptor op_desc_permute = op_type<PermuteLayer, 0x1d>(7, one_to_one<shape>);
const TarnKernelRecord cpu_kernel_permute = cpu_kernel<KernelState<1>, 0xfd>(run);
const ClRecord cl_kernel_permute = cl_record<ClMoveState, 0x119>(on_opencl);
const VulkanKernel vk_kernel_permute = vulkan_kernel<on_vulkan, 0x3b6, 60>();
const Operator op_permute = {
    "Permute", &op_desc_permute, {&cpu_kernel_permute, &cpu_kernel_permute}, {&cl_kernel_permute},
    {&vk_kernel_permute, &vk_kernel_permute}};

// Entry k names the input's dimension that becomes dimension k of the output. All four count, as
// the layer's default says.
Tensor permute(NetBuilder& b, Tensor x, const std::array<Dimension, 4>& order) {
    return b.add<PermuteLayer>(op_permute, {.inputs = {x}, .passes_range = true}, [&](PermuteLayer& l) {
        for (size_t k = 0; k < order.size(); ++k) l.order[k] = order[k];
    });
}
}
