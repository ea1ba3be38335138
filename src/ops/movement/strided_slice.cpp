// Strided slice: along some axes, every step-th element from a begin up to an end.
#include "ops/movement/strided_slice.h"

#include <algorithm>

#include "common/check.h"
#include "common/fixed_point.h"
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
// Cuts a tensor along chosen axes with a begin, an end and a step for each. strided_slice writes
// the cuts into the packed layer; slice_axes turns them into a first place, a step and a count per
// dimension, for the input's present extents. shape takes the output's extents from those counts,
// and each back end calls slice_axes again when it runs. As slice_axes doesn't promise that the
// places lie inside the input, the CPU's run and checked_cuts test this before anything is read.
struct StridedSliceLayer {
    TarnLayer head;
    int32_t axes[5] = {-1, -1, -1, -1, -1};   // those that are cut, of a volume as N, C, D, H, W; negative: none
    int32_t begins[5] = {}, ends[5] = {};     // by axis, not by entry; negative: counted from the end
    int32_t steps[5] = {1, 1, 1, 1, 1};
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(StridedSliceLayer) == 144 && offsetof(StridedSliceLayer, steps) == 92);

int shape(TarnNet* net, uint32_t offset) {
    const std::optional<SliceAxes> axes = slice_axes(net, offset);
    if (!axes) return tarn_bad_argument;
    Dims counts = {};
    for (size_t k = 0; k < dimensions; ++k) counts[k] = (*axes)[k].count;
    // All five counts are set, for an input of four axes too; its depth isn't cut by the usual
    // four axes, so the count there is the input's own.
    return set_five(output(net, offset), counts);
}

// Either channels are left out, or rows are, perhaps with columns.
bool runs_on_cpu(const Shape& in, const Shape& out) {
    return in.n == out.n && (in.c == out.c ? in.h != out.h : in.h == out.h && in.w == out.w);
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const auto body = [&](TensorView in, const TensorView& out) -> int {
        const std::optional<SliceAxes> axes = slice_axes(net, layer);
        // The depth has to be 1 because the loop below narrows only channels, rows and columns.
        if (!axes || input(net, layer).dims[dim_d] != 1) return tarn_bad_argument;
        // Only extents are compared: a cut of columns alone, or of items, ends here as
        // unsupported.
        if (!runs_on_cpu(in.shape, out.shape)) return tarn_unsupported;
        for (const Dimension axis : {dim_c, dim_h, dim_w}) {
            const auto [begin, step, count] = (*axes)[axis];
            // The first and last places bound all those between, whichever of them is larger.
            // Begin 4, step -2 and count 3 give the places 4, 2 and 0, so low is 0 and high is 4.
            // The count must also match the output, whose extents were set earlier.
            const auto [low, high] = std::minmax({begin, begin + (count - 1) * step});
            if (count != out.shape[axis] || low < 0 || high >= in.shape[axis]) return tarn_bad_argument;
            in = in.part(axis, int(begin), int(count), int(step));
        }
        return copy_exactly(in, out);
    };
    return move_as<float, Half, uint8_t>(net, layer, {.takes_depth = true}, body);
}

// For a GPU's kernel, which trusts them: along each axis, the first place and the step.
std::pair<Shape, Shape> checked_cuts(TarnNet* net, uint32_t layer, const Shape& in, const Shape& out) {
    const std::optional<SliceAxes> axes = slice_axes(net, layer);
    require(axes.has_value(), tarn_bad_argument);
    Shape begins, steps;
    // Unlike the CPU's loop, this one covers all five axes, so items and slices may be cut as
    // well. The values are narrowed to 32 bits only after the check has bound the begin to the
    // input's extent.
    for (const Dimension axis : volume_axes) {
        const auto [begin, step, count] = (*axes)[axis];
        const auto [low, high] = std::minmax({begin, begin + (count - 1) * step});
        require(count == out[axis] && low >= 0 && high < in[axis], tarn_bad_argument);
        begins[axis] = int32_t(begin), steps[axis] = int32_t(step);
    }
    return {begins, steps};
}

void on_opencl(ClLayer& l) {
    reindex(l, "strided_slice", [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        const auto [begins, steps] = checked_cuts(l.net, l.offset, in, out);
        bind_strided(pass, in, out, begins, steps);
    });
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const VulkanTensor in = layer.in(), out = layer.out();
    // The cuts are checked before the words are put together; the shader reads these by position,
    // so their order must stay as it is, with N and D at the end.
    const auto [begins, steps] = checked_cuts(layer.net, layer.layer, in.shape(), out.shape());
    move_on_vulkan(layer, state,
                   {.shader = "strided_slice",
                    .words = {in.w, in.h, in.slices(), out.w, out.h, out.slices(), begins.w, begins.h, begins.c,
                              steps.w, steps.h, steps.c, begins.n, begins.d, steps.n, steps.d},
                    .local = by_eight_channels(out)});
}
}

std::optional<SliceAxes> slice_axes(TarnNet* net, uint32_t layer) {
    const StridedSliceLayer& l = *at<StridedSliceLayer>(net, layer);
    const Dims in = dims_of(input(net, layer));
    SliceAxes result;
    // Every dimension starts out whole: begin 0, step 1, the full extent. The entries below
    // replace only those that are cut.
    for (size_t k = 0; k < dimensions; ++k) result[k] = {0, 1, in[k]};
    if (input(net, layer).dims[dim_d] < 1) return result;
    // An input of four axes has only its first four entries read.
    for (size_t entry = 0; entry < (in.is_volume() ? 5u : 4u); ++entry) {
        const int32_t axis = l.axes[entry];
        if (axis < 0) continue;
        if (axis >= dimensions) return std::nullopt;
        // A volume's axes are numbered N, C, D, H, W, but the result is ordered N, C, H, W, D.
        // Axis 2 of a volume is therefore D and lands at index 4, while axis 2 of four is H and
        // stays at 2.
        const size_t dimension = in.is_volume() ? size_t(volume_axes[axis]) : size_t(axis);
        const auto place = [&](int64_t stored) { return stored < 0 ? stored + in[dimension] : stored; };
        // Begins and ends are looked up by the axis as stored, extents by the dimension. In an
        // extent of 10, a begin of -3 becomes 7 and an end of 12 is held to 10. A begin is not
        // clamped, so it may still lie outside; the callers' checks catch that.
        const int64_t begin = place(l.begins[axis]), end = std::min(place(l.ends[axis]), in[dimension]),
                      step = l.steps[axis];
        // For a positive step the count is rounded up, so a last partial stride still yields an
        // element: begin 0, end 5, step 2 gives (5 - 0 - 1 + 2) / 2 = 3, the places 0, 2 and 4.
        result[dimension] = {begin, step, quotient(end - begin - 1 + step, step)};
    }
    return result;
}

const TarnOpTypeDescriptor op_desc_strided_slice =
    op_type<StridedSliceLayer, 0x1d2>(61, with_tensors<{1}, one_or_more, shape>);
const TarnKernelRecord cpu_kernel_strided_slice = cpu_kernel<KernelState<9>, 0x40a>(run);
const ClRecord cl_kernel_strided_slice = cl_record<ClMoveState, 0x31b>(on_opencl);
const VulkanKernel vk_kernel_strided_slice = vulkan_kernel<on_vulkan, 0x3b3, 56>();
const Operator op_strided_slice = {
    "StridedSlice", &op_desc_strided_slice, {&cpu_kernel_strided_slice, &cpu_kernel_strided_slice},
    {&cl_kernel_strided_slice, &cl_kernel_strided_slice_b}, {&vk_kernel_strided_slice, &vk_kernel_strided_slice}};

Tensor strided_slice(NetBuilder& b, Tensor x, const std::vector<Cut>& cuts) {
    // The layer has five entries, and slice_axes reads only four of them unless the input is a
    // volume.
    require(cuts.size() <= (b.shape(x).d > 1 ? 5 : 4), tarn_bad_argument);
    const LayerDescription layer = {.inputs = {x}, .passes_range = true};
    return b.add<StridedSliceLayer>(op_strided_slice, layer, [&](StridedSliceLayer& l) {
        for (size_t entry = 0; entry < cuts.size(); ++entry) {
            // The axis is stored by entry, but its begin, end and step by axis. If two cuts name
            // the same axis, the later one replaces the earlier.
            const int axis = l.axes[entry] = axis_number(b.shape(x), cuts[entry].axis);
            l.begins[axis] = cuts[entry].begin;
            l.ends[axis] = cuts[entry].end;
            l.steps[axis] = cuts[entry].step;
        }
    });
}
}
