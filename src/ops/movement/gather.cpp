// Gather: takes the elements of the first input whose places along one axis the second input names.
//
// The CPU refuses an index beyond the axis. OpenCL takes the nearest place, and indices of the data's type too.
#include "ops/frame/copy.h"
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/movement.h"
#include "ops/movement/reindex.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Picks elements along one axis by index, with either one index for each output element or a list
// with one for each place along the axis. The shape rule takes the data's extents and replaces the
// one along the axis by that of the indices; both kernels compare the output with this again. On
// the CPU, the run method checks the layer, then hands over to a helper for the list or the tensor
// form. OpenCL serves both with one kernel and a flag.
struct GatherLayer {
    TarnLayer head;
    uint32_t axis = dim_n;
    TarnLayout order = TarnLayout::nchw;      // nhwc: C, H and W of the result take the extents of W, C and H
    uint32_t index_form = 0;                  // IndexForm; all but a list count as a tensor
    uint32_t reserved[7] = {};
};
#pragma pack(pop)
static_assert(sizeof(GatherLayer) == 72);

int shape(TarnNet* net, uint32_t offset) {
    const GatherLayer& l = *at<GatherLayer>(net, offset);
    const Dims indices = dims_of(input(net, offset, 1));
    Dims taken = dims_of(input(net, offset, 0));
    if (taken.is_volume() || indices.is_volume() || l.axis >= dimensions) return tarn_bad_argument;
    // Data of 8 channels and indices of 3 along C give 3 channels. This holds for a list too, so
    // its length has to lie along the gathered axis.
    taken[l.axis] = indices[l.axis];
    // C 2, H 3, W 4 become C 4, H 2, W 3. The right side is built in full before it is assigned,
    // so no extent is overwritten early.
    if (l.order == TarnLayout::nhwc) taken = {taken.n, taken.w, taken.c, taken.h, taken.d};
    return set_five(output(net, offset), taken);
}

// The list is the first indices, in the order of their tensor's elements.
int by_list(const TensorView& in, const ViewOf<int32_t>& indices, const TensorView& out, Dimension axis) {
    const Shape& listed = indices.shape;
    // An output without items ends the loop at once, so its indices aren't checked.
    for (int k = 0; out.items() && k < out.shape[axis]; ++k) {
        // Splits k into a position in the index tensor. With W 4, H 1 and C 3, k = 5 gives row 1
        // and plane 1, which is channel 1, row 0, column 1.
        const int row = k / listed.w, plane = row / listed.h;
        const int32_t index = *indices.at(plane / listed.c, plane % listed.c, row % listed.h, k % listed.w);
        // Each index is checked just before its copy, so the output may be partly written when a
        // bad one ends the run.
        if (index < 0 || index >= in.shape[axis]) return tarn_bad_argument;
        copy(in.part(axis, index, 1), out.part(axis, k, 1));
    }
    return tarn_ok;
}

int by_tensor(const TensorView& in, const ViewOf<int32_t>& indices, const ViewOf<float>& out, Dimension axis) {
    const Shape& shape = out.shape;
    // The indices may be larger than the output, but not smaller; the loops read only their
    // leading corner.
    for (int k = 0; k < dimensions; ++k)
        if (indices.shape[k] < shape[k]) return tarn_bad_argument;
    // The step of 0 lets every position along the axis address place 0. The index then adds its
    // own distance: index 2 with a step of 100 reads 200 elements further on.
    const ViewOf<float> first = in.part(axis, 0, shape[axis], 0);         // at place 0 of the axis
    for (int n = 0; n < out.items(); ++n)
        for (int c = 0; c < shape.c; ++c)
            for (int y = 0; y < shape.h; ++y)
                for (int x = 0; x < shape.w; ++x) {
                    const int32_t index = *indices.at(n, c, y, x);
                    if (index < 0 || index >= in.shape[axis]) return tarn_bad_argument;
                    *out.at(n, c, y, x) = first.at(n, c, y, x)[index * in.step[axis]];
                }
    return tarn_ok;
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const GatherLayer& l = *at<GatherLayer>(net, layer);
    // The shape rule lets D through as an axis, but here the last one accepted is W.
    if (input_count(net, layer) != 2 || l.axis > dim_w) return tarn_bad_argument;
    // Inputs of mixed types are allowed because int32 indices come beside float data.
    const Demands demands = {.mixed_inputs = true, .other_type = tarn_bad_argument};
    return move_as<float>(net, layer, demands, [&](const TensorView& in, const TensorView& out) -> int {
        const ViewOf<int32_t> indices = view(input(net, layer, 1));
        const Dimension axis = Dimension(l.axis);
        Shape taken = in.shape;
        taken[axis] = indices.shape[axis];
        // Both helpers read through the index pointer and rely on the output's length along the
        // axis being that of the indices.
        if (!indices.data || taken != out.shape) return tarn_bad_argument;
        if (IndexForm(l.index_form) == IndexForm::list) return by_list(in, indices, out, axis);
        return by_tensor(in, indices, out, axis);
    });
}

void on_opencl(ClLayer& l) {
    const GatherLayer& p = l.parameters<GatherLayer>();
    require(p.axis <= dim_w, tarn_bad_argument);
    reindex(l, "gather", [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        // Indices that aren't int32 are read in the layer's own type, and the kernel is told so by
        // a flag.
        const bool real = l.record_in(1).type != DataType::i32, is_list = IndexForm(p.index_form) == IndexForm::list;
        const ClTensor indices = l.in(1, real ? l.type : DataType::i32);
        const int32_t axis = int32_t(p.axis), axes = 4;
        Shape taken = in;
        taken[axis] = indices[axis];
        require(taken == out.shape(), tarn_bad_argument);
        // In the tensor form each output element looks up its own index, so the indices must cover
        // the output. A list is exempt, since it needs only its length along the axis.
        for (const Dimension each : volume_axes) require(is_list || indices[each] >= out[each], tarn_bad_argument);
        const bool channels_last = p.order == TarnLayout::nhwc || p.order == TarnLayout::ndhwc;
        pass.bind(out, {in, out, indices,
                        Int16{in.d, in.c, in.pitch, in.plane, out.d, out.c, out.pitch, out.plane, indices.pitch,
                              indices.plane, channels_last, axis, real, axes, is_list, in[axis]},
                        geometry(indices), geometry(out)});
    });
}
}

const TarnOpTypeDescriptor op_desc_type111 = op_type<GatherLayer, 0x371>(111, with_tensors<{2}, {1}, shape>);
const TarnKernelRecord cpu_kernel_gather = cpu_kernel<KernelState<10>, 0x41c>(run);
const ClRecord cl_kernel_gather = cl_record<ClMoveState, 0x378>(on_opencl);
const Operator op_gather = {"Gather", &op_desc_type111, {&cpu_kernel_gather}, {&cl_kernel_gather}};

Tensor gather(NetBuilder& b, Tensor x, Tensor indices, Dimension axis, IndexForm form) {
    return b.add<GatherLayer>(op_gather, {.inputs = {x, indices}, .passes_range = true}, [&](GatherLayer& l) {
        // The order keeps its default of nchw, so a layer built here never has its extents turned.
        l.axis = axis;
        l.index_form = uint32_t(form);
    });
}
}
