// Slice: cuts a tensor into pieces along one axis.
#include "common/check.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/movement.h"
#include "ops/movement/rearrange.h"
#include "ops/movement/rearrange_vulkan.h"
#include "ops/operators.h"

namespace ops {
namespace {
// The length of both arrays in the layer, so a larger number would change the record's size.
constexpr uint32_t most_pieces = 10;

#pragma pack(push, 1)
struct SliceLayer {
    TarnLayer head;
    uint32_t axis = 0;                        // of a volume: N, C, D, H, W
    int32_t points[most_pieces] = {};         // where the second piece begins, the third, …; two zeros: equal pieces
    int32_t sizes[most_pieces] = {};          // the shape rule writes these, and
    uint32_t outer = 0, inner = 0;            // the elements before and after the axis
    uint32_t pieces = 0;
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
// 32 bytes of head, 4 of axis, twice 40 for the arrays and 8 for outer and inner put the pieces at
// 124.
static_assert(sizeof(SliceLayer) == 160 && offsetof(SliceLayer, pieces) == 124);

// The distance between two neighbouring cuts, with 0 and the extent as the outermost. Points 3 and
// 7 in an extent of 10 give 3, 4 and 3.
int64_t piece_size(const SliceLayer& l, uint32_t piece, int64_t extent) {
    // Both have to be 0: a single cut at 4 also leaves the second point at 0. The division needs
    // at least one piece, which holds as the shape rule only calls this from its loop over them.
    if (!l.points[0] && !l.points[1]) return extent / l.pieces;
    return (piece + 1 < l.pieces ? l.points[piece] : extent) - (piece ? l.points[piece - 1] : 0);
}

int shape(TarnNet* net, uint32_t offset) {
    SliceLayer& l = *at<SliceLayer>(net, offset);
    const Dims in = dims_of(input(net, offset));
    const size_t axes = in.is_volume() ? 5 : 4;
    // The stored number means different things: 2 is D in a volume, but H otherwise.
    const auto dimension = [&](size_t axis) { return in.is_volume() ? size_t(volume_axes[axis]) : axis; };
    if (l.axis >= axes) return tarn_unsupported;
    // The sizes array bounds the pieces. There may be fewer outputs than pieces, but not more.
    if (l.pieces > most_pieces || output_count(net, offset) > l.pieces) return tarn_bad_argument;

    Dims piece = in;
    for (uint32_t k = 0; k < l.pieces; ++k) {
        // Only the extent along the axis changes from piece to piece, so one Dims serves them all.
        const int64_t size = piece[dimension(l.axis)] = piece_size(l, k, in[dimension(l.axis)]);
        l.sizes[k] = int32_t(size);
        // The size of a piece without an output is still recorded.
        if (k >= output_count(net, offset)) continue;
        if (const int status = (in.is_volume() ? set_five : set_four)(output(net, offset, k), piece)) return status;
    }
    // Extents of 2, 3, 4, 5 cut along C give an outer of 2 and an inner of 20.
    l.outer = l.inner = 1;
    for (size_t axis = 0; axis < l.axis; ++axis) l.outer *= uint32_t(in[dimension(axis)]);
    for (size_t axis = l.axis + 1; axis < axes; ++axis) l.inner *= uint32_t(in[dimension(axis)]);
    return tarn_ok;
}

// A single channel can't be cut, unless it is a column; nor can the one row of a vector.
bool may_cut(const Shape& in, uint32_t axis) {
    // N, and a number past W, end in false.
    if (axis == dim_c) return in.c > 1 || (in.h > 1 && in.w == 1);
    return axis == dim_w || (axis == dim_h && (in.c > 1 || in.h > 1));
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    return move_as<float, Half, uint8_t>(net, layer, {}, [&](const TensorView& in, const TensorView&) -> int {
        if (!may_cut(in.shape, at<SliceLayer>(net, layer)->axis)) return tarn_bad_argument;
        const Dimension axis = Dimension(at<SliceLayer>(net, layer)->axis);
        int place = 0;                // along the axis
        for (uint32_t k = 0; k < output_count(net, layer); ++k) {
            const TensorView piece = view(output(net, layer, k));
            if (piece.type != in.type) return tarn_unsupported;
            // Checked before the input is cut, so that no part reaches past its end. What the
            // outputs leave over at the end isn't an error.
            if (piece.shape[axis] > in.shape[axis] - place) return tarn_bad_argument;
            // The other extents are compared in copy_exactly().
            if (const int status = copy_exactly(in.part(axis, place, piece.shape[axis]), piece)) return status;
            place += piece.shape[axis];
        }
        return tarn_ok;
    });
}

// On OpenCL there is a kernel for each cut. The first fills two pieces, every further one the next.
constexpr uint32_t most_cuts = 16;

#pragma pack(push, 1)
struct ClSliceState {
    Word tag;
    TarnClKernelSlot cuts[most_cuts];
    uint8_t reserved[48];
    uint32_t axis;                            // counts N, C, D, H, W
    uint8_t reserved2[124];

    // The axis goes back to 0 along with the kernels; on_opencl() sets it anew on every call.
    void each_part(const ClEmptying& empty) { empty(cuts), axis = 0; }
};
#pragma pack(pop)
static_assert(sizeof(ClSliceState) == 1332 && offsetof(ClSliceState, axis) == 1204);

// Has the input's shape, but along the axis.
ClTensor piece_of(const ClLayer& l, size_t i, Shape whole, Dimension axis) {
    // `whole` is a copy, so it can take over the piece's extent along the axis. The comparison
    // then covers just the other four.
    const ClTensor piece = l.out(i);
    whole[axis] = piece[axis];
    require(piece.shape() == whole, tarn_bad_argument);
    return piece;
}

// The cut's piece begins at `place` along the axis. Returns where it ends. A single piece is moved like a later one.
int32_t bind_cut(const ClLayer& l, const ClPass& pass, uint32_t cut, int32_t place) {
    const Dimension axis = volume_axes[l.state<ClSliceState>().axis];
    // A lone output stands in for both first and piece. The last word bound below is then 1, as
    // for a second cut, and 0 only for the cut that fills two pieces.
    const bool alone = l.head.outputs.count == 1, with_first = cut == 0 && !alone;
    const ClTensor in = l.in(), first = piece_of(l, 0, in, axis), piece = piece_of(l, alone ? 0 : cut + 1, in, axis);
    // The second piece begins where the first ends, whatever place was passed in.
    if (with_first) place = first[axis];
    require(piece[axis] <= in[axis] - place, tarn_bad_argument);
    // The first cut's work spans both pieces. With sizes 3, 4 and 3, cut 0 begins at 3 and works
    // on 7; cut 1 begins at 7, works on 3 and returns 10.
    Shape work = piece, begin = {0, 0, 0, 0, 0};
    begin[axis] = place;
    if (with_first) work[axis] += place;
    pass.bind(work, {in, first, piece,
                     Int16{first.w, first.h, first.d, first.c, first.n, first.pitch, first.plane, in.d, in.c, in.pitch,
                           in.plane, piece.d, piece.c, piece.pitch, piece.plane, piece.w},
                     Int8{begin.w, begin.h, begin.d, begin.c, begin.n, work.d, work.c, int32_t(cut + alone)}});
    return place + piece[axis];
}

void on_opencl(ClLayer& l) {
    ClSliceState& state = l.state<ClSliceState>();
    // Four outputs take 3 cuts, and one output still takes 1. Without outputs the unsigned
    // subtraction wraps round, and the limit below refuses it.
    const uint32_t stored = l.parameters<SliceLayer>().axis, cuts = std::max(l.head.outputs.count - 1, 1u);
    require(stored < dimensions && cuts <= most_cuts, tarn_bad_argument);
    // Without a D, 2 and 3 stand for H and W, which volume_axes has at 3 and 4.
    state.axis = l.record_in().layout == TarnLayout::nchw && (stored == 2 || stored == 3) ? stored + 1 : stored;
    const char* const name = volume_axes[state.axis] == dim_w ? "slice_axis_w" : "slice_common";
    int32_t place = 0;
    // Each cut starts where the one before ended, so they have to be bound in this order.
    for (uint32_t cut = 0; cut < cuts; ++cut)
        if (const ClPass pass = l.pass(state.cuts[cut], name)) place = bind_cut(l, pass, cut, place);
}

std::vector<Tensor> describe(NetBuilder& b, Tensor x, Dimension axis, int pieces, const std::vector<int>& points) {
    // This also keeps the points, one fewer than the pieces when given, within the layer's array.
    require(pieces > 0 && pieces <= int{most_pieces}, tarn_bad_argument);
    return b.add_layer(op_slice, {.inputs = {x}, .outputs = pieces, .passes_range = true}, [&](void* record) {
        SliceLayer& l = *static_cast<SliceLayer*>(record);
        // The reverse of what the shape rule does: from a dimension to its number in a tensor of
        // this rank.
        l.axis = uint32_t(axis_number(b.shape(x), axis));
        l.pieces = uint32_t(pieces);
        for (size_t k = 0; k < points.size(); ++k) l.points[k] = points[k];
    });
}

void on_vulkan(const VulkanLayer& layer, VulkanPartsState& state) {
    const VulkanTensor in = layer.in();
    const uint32_t number = layer.parameters<SliceLayer>().axis, pieces = layer.outputs();
    // Every item of the batch needs a pass for each piece: an N of 2 and 3 pieces take 6. The
    // product is formed in 64 bits so that it can't wrap.
    require(number < (in.d > 1 ? 5u : 4u) && uint64_t{in.n} * pieces <= state.most_passes, tarn_unsupported);
    const Dimension axis = in.d > 1 ? volume_axes[number] : Dimension(number);
    require(axis != dim_n, tarn_bad_argument);
    for (uint32_t item = 0; item < in.n; ++item) {
        int32_t place = 0;            // along the axis
        for (uint32_t k = 0; k < pieces; ++k) {
            const VulkanTensor out = layer.out(k);
            Shape wanted = in.shape();
            // A piece longer than what is left fails the comparison below: with 3 left, an extent
            // of 4 is held against 3.
            wanted[axis] = std::min(out.shape()[axis], wanted[axis] - place);
            require(out.shape() == wanted, tarn_bad_argument);
            // Skips the blocks of the items before, counted in channels, and adds the place along
            // the axis. The output's own offset is counted in blocks.
            const uint32_t offset = vk_lanes * item * in.blocks() + uint32_t(place);
            const VulkanWords words = {in.w, in.h, in.blocks(), wanted[axis], offset, item * out.blocks()};
            VulkanPass pass = move_pass(in, out, {.shader = "slice", .constants = axis, .words = words});
            // The pass covers one item, not the whole batch.
            pass.global.z = out.blocks() * out.d;
            // Pipelines are kept per item and piece, local sizes per piece alone, since a piece
            // has the same extents in every item.
            layer.pass(state.pipelines[item * pieces + k], state.locals[k], pass);
            place += wanted[axis];
        }
    }
}
}

const TarnOpTypeDescriptor op_desc_slice = op_type<SliceLayer, 0x34>(17, with_tensors<{1}, one_or_more, shape>);
const TarnKernelRecord cpu_kernel_slice = cpu_kernel<KernelState<1>, 0xff>(run);
const ClRecord cl_kernel_slice = cl_record<ClSliceState, 0x122>(on_opencl);
const VulkanKernel vk_kernel_slice = vulkan_kernel<on_vulkan, 0x3a0, 196>();
const Operator op_slice = {
    "Slice", &op_desc_slice, {&cpu_kernel_slice, &cpu_kernel_slice}, {&cl_kernel_slice},
    {&vk_kernel_slice, &vk_kernel_slice}};

// Two points make three pieces.
std::vector<Tensor> slice(NetBuilder& b, Tensor x, Dimension axis, const std::vector<int>& points) {
    return describe(b, x, axis, int(points.size()) + 1, points);
}

// Without points the layer keeps its zeros, which piece_size() reads as equal pieces.
std::vector<Tensor> split(NetBuilder& b, Tensor x, Dimension axis, int pieces) {
    return describe(b, x, axis, pieces, {});
}
}
