// Tile: repeats its input along every axis until the output is full.
#include <algorithm>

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
// Fills an output with copies of its input, laid end to end along each axis. A layer holds either
// repeats, set by tile, or the full extents, set by tile_to; shape turns whichever it finds into
// the output's extents. The back ends then work from the two tensors' shapes alone and don't read
// the repeats again.
struct TileLayer {
    TarnLayer head;
    int32_t out_n = 0, out_c = 0, out_h = 0, out_w = 0;   // for a layer without repeats
    uint32_t reserved = 0;
    int32_t repeat_n = 0, repeat_c = 0, repeat_h = 0, repeat_w = 0;
    int32_t repeat_d = 0, out_d = 0;          // 0: none
    uint32_t reserved2[2] = {};
};
#pragma pack(pop)
static_assert(sizeof(TileLayer) == 84 && offsetof(TileLayer, repeat_n) == 52);

int shape(TileLayer& l, const Dims& in, TarnTensor& out) {
    if (!l.repeat_n && !l.repeat_c && !l.repeat_h && !l.repeat_w)
        return set_five(out, {l.out_n, l.out_c, l.out_h, l.out_w, l.out_d ? l.out_d : 1});
    const Dims tiled = {in.n * l.repeat_n, in.c * l.repeat_c, in.h * l.repeat_h, in.w * l.repeat_w, in.d * l.repeat_d};
    // Without a repeat for D its product is 0, so the layer goes through set_four instead of
    // passing that extent on.
    return l.repeat_d ? set_five(out, tiled) : set_four(out, tiled);
}

// The input goes into a corner; then what is filled doubles, along one axis after the other.
int repeat(TensorView in, const TensorView& out) {
    // This view starts at the output's first element and grows; its shape tells how much is filled
    // so far.
    TensorView filled = out;
    // Where the output is smaller than the input, only the part of the input that fits is taken.
    for (int axis = 0; axis < dimensions; ++axis)
        filled.shape[axis] = in.shape[axis] = std::min(in.shape[axis], out.shape[axis]);
    // An empty corner must not go on: the loops below would copy nothing and never end.
    if (!filled.shape.elements()) return tarn_bad_argument;
    copy(in, filled);
    for (const Dimension axis : {dim_w, dim_h, dim_d, dim_c, dim_n})
        while (filled.shape[axis] < out.shape[axis]) {
            // At most as much as is already there is copied, so source and target don't overlap. A
            // width of 3 grows to 10 by copies of 3 and 4. Until the last copy the filled width is
            // a multiple of the input's, which keeps the pattern in step. Axes finished earlier
            // are copied at their full extent.
            const int count = std::min(filled.shape[axis], out.shape[axis] - filled.shape[axis]);
            copy(filled.part(axis, 0, count), filled.part(axis, filled.shape[axis], count));
            filled.shape[axis] += count;
        }
    return tarn_ok;
}

template <class... Types> int cpu_tile_run(TarnNet* net, uint32_t, uint32_t layer) {
    return move_as<Types...>(net, layer, {.takes_depth = true}, repeat);
}

enum Mode : uint32_t { within_planes, along_channels, along_any_axis };

void on_opencl(ClLayer& l) {
    constexpr const char* names[] = {"tile_axis_hw", "tile_axis_c", "tile_common"};
    // A mode beyond the table is held to its last entry, the kernel for any axis, so the lookup
    // stays in range.
    const uint32_t mode = std::min<uint32_t>(+l.state<ClModeState>().mode, along_any_axis);
    reindex(l, names[mode], [](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        pass.bind(out, {in, out,
                        Int16{in.w, in.h, in.d, in.c, in.n, in.pitch, in.plane, out.d, out.c, out.pitch, out.plane},
                        geometry(out)});
    });
}

void describe_for_opencl(Finishing& f) {
    const Shape in = shape_of(f.in()), out = shape_of(f.out());
    // The first match wins, so a tile that changes nothing counts as within planes. Growing H from
    // 4 to 8 alone is within planes, growing C alone is along channels; more items or slices, or C
    // together with H, need the general kernel.
    f.state<ClModeState>().mode = out == Shape{in.n, in.c, out.h, out.w, in.d}  ? within_planes
                                  : out == Shape{in.n, out.c, in.h, in.w, in.d} ? along_channels
                                                                                : along_any_axis;
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const VulkanTensor in = layer.in(), out = layer.out();
    move_on_vulkan(layer, state, {.shader = "tile", .words = both_extents(in, out), .local = by_eight_channels(out)});
}
}

const TarnOpTypeDescriptor op_desc_tile = op_type<TileLayer, 0x134>(48, one_to_one<shape>);
const TarnKernelRecord cpu_kernel_tile_b = cpu_kernel<KernelState<9>, 0x34a>(cpu_tile_run<float, Half>);
// Bytes have a record of their own, built from the same template as the one for floats.
const TarnKernelRecord cpu_kernel_tile = cpu_kernel<KernelState<9>, 0x408>(cpu_tile_run<uint8_t>);
const ClRecord cl_kernel_tile = cl_record<ClModeState, 0x136>(on_opencl, describe_for_opencl);
const VulkanKernel vk_kernel_tile = vulkan_kernel<on_vulkan, 0x3b2, 56>();
const Operator op_tile = {
    "Tile", &op_desc_tile, {&cpu_kernel_tile_b, &cpu_kernel_tile}, {&cl_kernel_tile},
    {&vk_kernel_tile, &vk_kernel_tile}};

Tensor tile(NetBuilder& b, Tensor x, Shape repeats) {
    return b.add<TileLayer>(op_tile, {.inputs = {x}, .passes_range = true}, [&](TileLayer& l) {
        // The out extents stay 0; shape doesn't read them once a repeat of N, C, H or W is set.
        l.repeat_n = repeats.n, l.repeat_c = repeats.c, l.repeat_d = repeats.d;
        l.repeat_h = repeats.h, l.repeat_w = repeats.w;
    });
}

Tensor tile_to(NetBuilder& b, Tensor x, Shape full) {
    return b.add<TileLayer>(op_tile, {.inputs = {x}, .passes_range = true}, [&](TileLayer& l) {
        // The repeats stay 0, which is how shape knows to take these extents as they are.
        l.out_n = full.n, l.out_c = full.c, l.out_d = full.d;
        l.out_h = full.h, l.out_w = full.w;
    });
}
}
