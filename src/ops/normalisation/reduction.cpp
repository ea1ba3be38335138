// Reduction: the mean, sum, largest or smallest value along the channels, or along H, W or both.
#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/normalisation/normalisation.h"
#include "ops/normalisation/slices.h"
#include "ops/operators.h"
#include "ops/windows/global_pooling.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Carries one reduction from the builder to the CPU, OpenCL and Vulkan. reduce sets a flag for
// each axis that goes, and shape turns the flags into output dimensions. On the CPU, run picks
// reduce_channels or reduce_planes from the flags and the output shape. For OpenCL,
// describe_for_opencl first stores the direction in the state, and on_opencl then reads it to
// choose a kernel and a factor. on_vulkan hands the kind and the flags to a single shader.
struct ReductionLayer {
    TarnLayer head;
    Reduce kind = Reduce::mean;
    uint32_t reduces[5] = {};                 // 1 for each axis that goes: N, C, H, W, or N, C, D, H, W of a volume
    uint32_t reserved[9] = {};
};
#pragma pack(pop)
static_assert(sizeof(ReductionLayer) == 92);

// Brings the flags from the plan's axis order into that of Dims first, so that volumes and plain
// tensors share the checks. With H and W flagged, 1 x 8 x 4 x 6 becomes 1 x 8 x 1 x 1.
int shape(ReductionLayer& l, const Dims& in, TarnTensor& out) {
    Dims goes = {};
    for (size_t axis = 0; axis < dimensions; ++axis) {
        if (l.reduces[axis] > 1) return tarn_bad_argument;
        goes[in.is_volume() ? size_t(volume_axes[axis]) : axis] = l.reduces[axis];
    }
    const bool channels = goes.c, places = goes.h || goes.w;
    // Equal means neither or both: a layer drops channels or places, but not a mix of them.
    if (goes.n || goes.d || channels == places) return tarn_bad_argument;
    return set_five(out, {in.n, goes.c ? 1 : in.c, goes.h ? 1 : in.h, goes.w ? 1 : in.w, in.d});
}

int reduce_channels(Reduce kind, const ViewOf<float>& in, const ViewOf<float>& out) {
    if (kind != Reduce::mean && kind != Reduce::sum && kind != Reduce::largest) return tarn_bad_argument;
    across_slices(in, out, dim_c, [&](Slices<float> x, Slices<float> y, int places) {
        // The output has one channel, so y.first is the block's whole result. A mean is the sum
        // divided in place afterwards: channels 1, 2 and 6 add up to 9 and give 3.
        if (kind == Reduce::largest) largest_of(x, places, y.first);
        else sums_of(x, places, y.first);
        if (kind == Reduce::mean) map_run(y.first, places, [&](Lanes sum) { return sum / float(x.count); }, y.first);
    });
    return tarn_ok;
}

template <class T> int reduce_planes(Reduce kind, const ViewOf<T>& in, const ViewOf<T>& out) {
    if (kind != Reduce::mean && (kind != Reduce::sum || is_byte<T>)) return tarn_bad_argument;
    const int64_t samples = in.samples();
    for (int n = 0; n < in.items(); ++n)
        for (int c = 0; c < in.shape.c; ++c) {
            const double sum = sum_of(plane_of(in, n, c));
            // Whole-number rounding to the nearest, halves upwards: a sum of 10 over 4 samples
            // gives (20 + 4) / 8 = 3 for 2.5.
            if constexpr (is_byte<T>) *out.at(n, c) = uint8_t((2 * int64_t(sum) + samples) / (2 * samples));
            else *out.at(n, c) = float(kind == Reduce::mean ? sum / double(samples) : sum);
        }
    return tarn_ok;
}

int run(TarnNet* net, uint32_t, uint32_t offset) {
    const ReductionLayer& l = *at<ReductionLayer>(net, offset);
    return run_as<float, uint8_t>(net, offset, {}, [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) -> int {
        // Both flags must be set, so a layer that drops H or W alone passes shape but ends in
        // tarn_bad_argument here.
        if (out.shape == Shape{in.shape.n, in.shape.c, 1, 1} && l.reduces[dim_h] && l.reduces[dim_w])
            return reduce_planes(l.kind, in, out);
        if (out.shape == in.part(dim_c, 0, 1).shape && l.reduces[dim_c] && !is_byte<T>)
            return reduce_channels(l.kind, in, out);
        return tarn_bad_argument;
    });
}

// The values index the rows of names in kernel_for, so the two orders must change together.
enum class Along : uint32_t { places, channels, rows };

#pragma pack(push, 1)
struct ClReductionState : ClOneKernel {
    Along along;
    float factor = 1;                         // of a sum
    uint8_t reserved[120];

    void each_part(auto& visit) {
        visit(kernel);
        // on_opencl leaves the factor alone for largest and smallest, yet still passes it on. A
        // released state therefore goes back to 1, or the factor of an earlier mean would linger.
        if (visit.releases) factor = 1;
    }
};
#pragma pack(pop)
static_assert(sizeof(ClReductionState) == 204);

const char* kernel_for(Along along, Reduce kind) {
    constexpr const char* names[][3] = {{"global_pooling_ave", "global_pooling_max"},
                                        {"reduce_mean_axis_c", "reduce_max_axis_c", "reduce_min_axis_c"},
                                        {"global_pooling_ave_axis_w"}};
    require(along <= Along::rows && (kind <= Reduce::sum || kind == Reduce::largest || kind == Reduce::smallest),
            tarn_bad_argument);
    // Mean and sum share a column, as only their factor differs. Combinations without a kernel are
    // null entries: rows with largest reads names[2][1] and is refused by the next line.
    const char* const name = names[size_t(along)][kind <= Reduce::sum ? 0 : kind == Reduce::largest ? 1 : 2];
    require(name, tarn_bad_argument);
    return name;
}

void on_opencl(ClLayer& l) {
    const Reduce kind = l.parameters<ReductionLayer>().kind;
    ClReductionState& state = l.state<ClReductionState>();
    const Along along = state.along;
    if (const ClPass pass = l.pass(state.kernel, kernel_for(along, kind))) {
        const ClTensor in = l.in();
        // The number of elements behind one result. Over places, a 4 x 8 plane of depth 1 gives
        // 32, so a mean scales its sum by 1/32 and a sum by 1.
        const int32_t count = along == Along::rows ? in.w : along == Along::channels ? in.c : in.h * in.w * in.d;
        if (kind <= Reduce::sum) state.factor = kind == Reduce::sum ? 1 : 1 / float(count);
        if (along == Along::places) {
            bind_plane_reduction(l, pass, state.factor);
        } else if (along == Along::rows) {
            bind_row_reduction(l, pass, state.factor);
        } else {
            const ClTensor out = l.out_like({in.n, 1, in.h, in.w, in.d});
            pass.bind(out, {in, out, +state.factor, reduction_sizes(in, out)});
        }
    }
    l.convert_constants();
}

// No kernel reduces H alone.
void describe_for_opencl(Finishing& f) {
    const ReductionLayer& l = f.parameters<ReductionLayer>();
    // In a volume D stands before H and W among the flags, which moves both up by one.
    const int past_depth = dims_of(f.in()).is_volume();
    const bool channels = l.reduces[dim_c], down = l.reduces[dim_h + past_depth],
               across = l.reduces[dim_w + past_depth];
    require(channels || across, tarn_bad_argument);
    f.state<ClReductionState>().along = channels ? Along::channels : down ? Along::places : Along::rows;
}

// Of floats only: any other type is refused by each forward.
void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    constexpr uint32_t group = 64;
    if (input(layer.net, layer.layer).type != DataType::f32) return;
    const ReductionLayer l = layer.parameters<ReductionLayer>();
    const VulkanTensor in = layer.in(), out = layer.out();
    const int past_depth = in.d > 1;
    const bool channels = l.reduces[dim_c];
    const bool down = l.reduces[dim_h + past_depth], across = l.reduces[dim_w + past_depth];
    require(l.kind <= Reduce::sum || l.kind == Reduce::largest || l.kind == Reduce::smallest, tarn_bad_argument);
    VulkanPass pass = {.shader = "reduction",
                       .constants = {l.kind, channels, down, across},
                       .bindings = {in.read(), out.written()},
                       .words = {in.w, in.h, in.blocks(), in.c, in.d, in.n},
                       .global = out.texels(),
                       .local = fitted_to_the_shape};
    if (!channels) {                          // a work group for each texel, whatever size the state has brought
        pass.local = state.local = {group, 1, 1};
        // x counts work items, so 8 texels across become 512 items, which are 8 groups of 64.
        pass.global.x = capped_product(out.w, group);
    }
    layer.pass(state, pass);
}
}

constexpr VulkanKernel vk_kernel_reduction = [] {
    VulkanKernel kernel = vulkan_kernel<on_vulkan, 0x25e, 56>();
    kernel.run = [](TarnNet* net, uint32_t, uint32_t layer) -> int {
        return input(net, layer).type == DataType::f32 ? tarn_ok : tarn_bad_argument;
    };
    return kernel;
}();
const TarnOpTypeDescriptor op_desc_reduction = op_type<ReductionLayer, 0xe8>(36, one_to_one<shape>);
const TarnKernelRecord cpu_kernel_reduction = cpu_kernel<KernelState<9>, 0x112>(run);
const ClRecord cl_kernel_global_pooling = cl_record<ClReductionState, 0x13c>(on_opencl, describe_for_opencl);
const Operator op_reduction = {
    "Reduction", &op_desc_reduction, {&cpu_kernel_reduction, &cpu_kernel_reduction}, {&cl_kernel_global_pooling},
    {&vk_kernel_reduction, &vk_kernel_reduction}};

Tensor reduce(NetBuilder& b, Tensor x, Reduce kind, const std::vector<Dimension>& axes) {
    return b.add<ReductionLayer>(op_reduction, {.inputs = {x}, .passes_range = true}, [&](ReductionLayer& l) {
        l.kind = kind;
        // Writes the flags in the order that shape reads back. The comparison keeps a flag at 1
        // when an axis is listed twice, since shape refuses anything larger.
        for (int i = 0; i < dimensions; ++i)
            l.reduces[i] = std::ranges::count(axes, b.shape(x).d > 1 ? volume_axes[i] : Dimension(i)) > 0;
    });
}
}
