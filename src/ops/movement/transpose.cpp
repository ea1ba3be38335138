// Transpose: puts the axes N, C, H, W, or those of a volume, into another order.
//
// A GPU's state names a mode: 0 swaps N and C, 1 H and W, 2 C and D; 9 follows the layer's order.
#include <utility>

#include "common/check.h"
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/axis_order.h"
#include "ops/movement/movement.h"
#include "ops/movement/rearrange.h"
#include "ops/movement/rearrange_vulkan.h"
#include "ops/movement/reindex.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Reorders a tensor's axes on the CPU, OpenCL and Vulkan. transpose stores, for each output axis,
// the input axis it comes from; axis_count tells orders of four from those of five, and shape
// permutes the extents accordingly. The CPU copies through a permuted view, or moves whole blocks
// when the layer holds extents for a volume of floats. For OpenCL, describe_for_opencl picks a
// mode ahead of time, and on_opencl chooses the kernel by it.
struct TransposeLayer {
    TarnLayer head;
    uint32_t reserved[2] = {};
    uint32_t order[5] = {};                   // the input's axis for each of the output's; of four, the last is 0
    uint32_t reserved2 = 0;
    uint32_t extents[4] = {};                 // of the blocks that a stored model has moved in a volume of floats
    uint32_t reserved3[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(TransposeLayer) == 112 && offsetof(TransposeLayer, extents) == 64);

AxisOrder order_of(const TransposeLayer& l) { return {l.order[0], l.order[1], l.order[2], l.order[3], l.order[4]}; }

// 4 or 5; 0: neither. An order of five axes holds one 0, an order of four a second one.
size_t axis_count(const TransposeLayer& l) {
    // The order 0 1 2 4 3 holds one 0 and has five axes; 0 2 3 1 with its unused last entry holds
    // two and has four. Only zeros are counted, so a repeated axis other than 0 passes here.
    int zeros = 0;
    for (size_t k = 0; k < dimensions; ++k) zeros += l.order[k] == 0;
    return zeros == 1 ? 5 : zeros == 2 ? 4 : 0;
}

int shape(TransposeLayer& l, const Dims& in, TarnTensor& out) {
    const size_t axes = axis_count(l);
    if (!axes) return tarn_bad_argument;
    // Numbers in an order of five follow N, C, D, H, W, whereas Dims keeps D last; volume_axes
    // translates between them.
    const auto dimension = [&](size_t axis) { return axes == 5 ? size_t(volume_axes[axis]) : axis; };
    // Starting from the input keeps the depth as it is when only four axes are turned.
    Dims turned = in;
    for (size_t k = 0; k < axes; ++k) {
        if (l.order[k] >= axes) return tarn_bad_argument;
        // The order names sources, not targets: 2 x 3 x 4 x 5 with the order 0 2 3 1 becomes 2 x 4
        // x 5 x 3.
        turned[dimension(k)] = in[dimension(l.order[k])];
    }
    return axes == 5 ? set_five(out, turned) : set_four(out, turned);
}

// By the first so many entries of the order; 2 unless they name each axis once.
int turn(const TransposeLayer& l, size_t axes, const TensorView& in, const TensorView& out) {
    // Here an axis named twice is caught, which shape lets through.
    const std::optional<AxisSources> from = axis_sources(order_of(l), axes);
    return from ? copy_exactly(in.permuted(*from), out) : tarn_bad_argument;
}

// Each item is taken for a grid of blocks, which lie like planes of the output.
struct Grid {
    ptrdiff_t rows, columns, block;

    ptrdiff_t elements() const { return times(times(rows, columns), block); }
};

int swap_blocks(const Grid& grid, uint32_t alignment, const ViewOf<float>& in, const ViewOf<float>& out) {
    // Blocks start on aligned places, so the pitch may exceed the block's length. The input's
    // items are taken to lie one channel count of such pitches apart, while the output's keep the
    // distance of their own view.
    const ptrdiff_t pitch = aligned(grid.block, alignment), from_item = times(in.shape.c, pitch);
    const ptrdiff_t count = times(grid.rows, grid.columns);
    const auto holds = [&](const TensorView& tensor, ptrdiff_t item) {
        const Shape& s = tensor.shape;
        // This is one past the last float of the last block in the last item. With 2 items 64
        // apart and 6 blocks of 5 floats at a pitch of 8, it is 64 + 40 + 5 = 109. It must not
        // pass the tensor's own last row.
        const ptrdiff_t end = times(out.shape.n - 1, item) + times(count - 1, pitch) + grid.block;
        return end <= std::min<ptrdiff_t>(tensor.offset(s.n - 1, s.c - 1, s.h - 1, s.w, s.d - 1), INT32_MAX);
    };
    // Both sides are tested before the first copy, because the views below are built from raw
    // addresses and the layer's extents rather than from the tensors' shapes.
    if (!holds(in, from_item) || !holds(out, out.step[dim_n])) return tarn_bad_argument;
    const Shape blocks = {1, int32_t(grid.rows), int32_t(grid.columns), int32_t(grid.block)};
    // The two views have one shape but swapped strides, and that turns the grid. With 2 rows and 3
    // columns, block (r, c) goes from place 3r + c to place 2c + r: the one at row 1, column 0
    // moves from 3 to 1.
    for (int n = 0; n < out.items(); ++n)
        copy({in.at(0, 0) + n * from_item, DataType::f32, blocks, {0, grid.columns * pitch, pitch, 1, 0}},
             {out.at(n, 0), DataType::f32, blocks, {0, pitch, grid.rows * pitch, 1, 0}});
    return tarn_ok;
}

// Of floats in five axes only C and D may swap, or H and W.
int turn_floats(const TransposeLayer& l, uint32_t alignment, const TensorView& in, const TensorView& out) {
    const AxisOrder order = order_of(l);
    const bool outer = order == AxisOrder{0, 2, 1, 3, 4};
    if (!outer && order != AxisOrder{0, 1, 2, 4, 3}) return tarn_bad_argument;
    // The two axes that swap form the grid, and the product of the other two extents is the
    // block's length. For C and D these are the first two extents, for H and W the last two.
    const Grid grid = outer ? Grid{l.extents[0], l.extents[1], times(l.extents[2], l.extents[3])}
                            : Grid{l.extents[2], l.extents[3], times(l.extents[0], l.extents[1])};
    // A layer built by transpose leaves the extents at 0, so its grid is empty and the ordinary
    // turn does the work.
    return grid.elements() ? swap_blocks(grid, alignment, in, out) : turn(l, 5, in, out);
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const TransposeLayer& l = *at<TransposeLayer>(net, layer);
    const auto body = [&](const TensorView& in, const TensorView& out) -> int {
        // A last entry of 0 means four axes. Of five, floats are limited to the two swaps above,
        // bytes may take any order, and half floats are unsupported.
        if (l.order[4] == 0) return turn(l, 4, in, out);
        if (in.type == DataType::f32) return turn_floats(l, output(net, layer).align[1], in, out);
        return in.type == DataType::u8 ? turn(l, 5, in, out) : tarn_unsupported;
    };
    return move_as<float, Half, uint8_t>(net, layer, {.takes_depth = true}, body);
}

int run_5d(TarnNet* net, uint32_t, uint32_t layer) {
    // Unlike run, this takes floats in any order of five axes and ignores the extents; half floats
    // are not among its types.
    return move_as<float, uint8_t>(net, layer, {.takes_depth = true}, [&](const TensorView& in, const TensorView& out) {
        return turn(*at<TransposeLayer>(net, layer), 5, in, out);
    });
}

enum Mode : uint32_t { items_and_channels, rows_and_columns, channels_and_slices, by_order = 9 };

void on_opencl(ClLayer& l) {
    const TransposeLayer& p = l.parameters<TransposeLayer>();
    const uint32_t mode = l.state<ClModeState>().mode;
    // This has to come first: 9 is no index into the table of swaps below, and the check after it
    // would reject it.
    if (mode == by_order) return permute_on_opencl(l, order_of(p), axis_count(p));
    require(mode <= channels_and_slices, tarn_bad_argument);
    const char* const name = mode == rows_and_columns ? "transpose_axis_hw" : "transpose_axis_c";
    reindex(l, name, [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        constexpr std::pair<Dimension, Dimension> swaps[] = {{dim_n, dim_c}, {dim_h, dim_w}, {dim_c, dim_d}};
        const auto [outer, inner] = swaps[mode];
        Shape turned = in;
        std::swap(turned[outer], turned[inner]);
        // The kernel gets its counts from the input, so the output must be exactly the input with
        // the two extents exchanged.
        require(turned == out.shape(), tarn_bad_argument);
        // Two modes share the kernel transpose_axis_c. When N and C swap, the input's slices are
        // passed along with them; otherwise this is 1.
        const int32_t together = mode == items_and_channels ? in.d : 1;
        pass.bind(out, {in, out, Int8{in.pitch, in.plane, out.pitch, out.plane, in[inner], in[outer], together},
                        geometry(out)});
    });
}

void describe_for_opencl(Finishing& f) {
    constexpr std::pair<AxisOrder, Mode> swaps[] = {
        {{1, 0, 2, 3}, items_and_channels}, {{1, 0, 2, 3, 4}, items_and_channels}, {{0, 1, 3, 2}, rows_and_columns},
        {{0, 1, 2, 4, 3}, rows_and_columns}, {{0, 2, 1, 3, 4}, channels_and_slices}};
    ClModeState& state = f.state<ClModeState>();
    // The general mode stands unless one of the listed swaps matches. The swaps of N with C and of
    // H with W appear twice, as orders of four and of five number the axes differently; all five
    // entries are compared, the last 0 of a short order included.
    state.mode = by_order;
    for (const auto& [order, mode] : swaps)
        if (order == order_of(f.parameters<TransposeLayer>())) state.mode = mode;
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const TransposeLayer l = layer.parameters<TransposeLayer>();
    const VulkanTensor out = layer.out();
    // The order goes to the shader in a single word, next to the output's extents.
    const uint32_t order = order_word(layer, order_of(l), axis_count(l));
    move_on_vulkan(layer, state, {.shader = "transpose", .words = {out.w, out.h, out.blocks(), order}});
}
}

const TarnOpTypeDescriptor op_desc_transpose = op_type<TransposeLayer, 0x8b>(27, one_to_one<shape>);
const TarnKernelRecord cpu_kernel_transpose = cpu_kernel<KernelState<10>, 0x1c1>(run);
const TarnKernelRecord cpu_kernel_permute_nd = cpu_kernel<KernelState<10>, 0x367>(run_5d);
const ClRecord cl_kernel_transpose = cl_record<ClModeState, 0x124>(on_opencl, describe_for_opencl);
const VulkanKernel vk_kernel_transpose = vulkan_kernel<on_vulkan, 0x394, 56>();
const Operator op_transpose = {
    "Transpose", &op_desc_transpose, {&cpu_kernel_transpose, &cpu_kernel_transpose, &cpu_kernel_permute_nd},
    {&cl_kernel_transpose}, {&vk_kernel_transpose, &vk_kernel_transpose}};

Tensor transpose(NetBuilder& b, Tensor x, const std::vector<uint32_t>& order) {
    require(order.size() == 4 || order.size() == 5, tarn_bad_argument);
    return b.add<TransposeLayer>(op_transpose, {.inputs = {x}, .passes_range = true}, [&](TransposeLayer& l) {
        // With four entries the fifth stays 0, the second zero by which axis_count recognises an
        // order of four.
        for (size_t k = 0; k < order.size(); ++k) l.order[k] = order[k];
    });
}
}
