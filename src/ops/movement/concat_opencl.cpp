// Concat on OpenCL: a kernel for each seam. The first moves two parts, every further one the next.
#include "ops/frame/opencl/record.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/concat_layer.h"

namespace ops {
namespace {
constexpr uint32_t most_seams = 16;

#pragma pack(push, 1)
struct ClConcatState {
    Word tag;
    TarnClKernelSlot seams[most_seams];
    uint8_t reserved[48];
    ClActivation activation;
    uint32_t joins_constant;                   // the layer's first
    int32_t parts;
    uint32_t axis;                             // counts N, C, D, H, W
    uint8_t reserved2[116];

    void each_part(auto& visit) { visit(seams); }
};
#pragma pack(pop)
static_assert(sizeof(ClConcatState) == 1340 && offsetof(ClConcatState, activation) == 1204);

uint32_t axis_of(const ClLayer& l) {
    const uint32_t stored = uint32_t(l.parameters<ConcatLayer>().axis);
    const TarnLayout layout = l.record_out().layout;
    require(stored < dimensions && (layout == TarnLayout::nchw || layout == TarnLayout::ncdhw), tarn_bad_argument);
    return layout == TarnLayout::nchw && (stored == 2 || stored == 3) ? stored + 1 : stored;
}

// Has the output's shape, but along the axis.
ClTensor part_of(const ClLayer& l, uint32_t i, const Shape& out, Dimension axis) {
    const ClConcatState& state = l.state<ClConcatState>();
    const bool constant_first = state.joins_constant && l.parameters<ConcatLayer>().constant_first == 1;
    const bool is_constant = state.joins_constant && i == (constant_first ? 0 : l.head.inputs.count);
    ClTensor part = is_constant ? l.stored_tensor(0) : l.in(i - constant_first);
    if (is_constant && axis != dim_n) part.n = std::min(part.n, out.n);       // a run may have fewer items than planned
    Shape whole = part;
    whole[axis] = out[axis];
    require(whole == out, tarn_bad_argument);
    return part;
}

// The seam's part begins at `place` along the axis. Returns where it ends.
int32_t bind_seam(const ClLayer& l, const ClPass& pass, int32_t seam, int32_t place) {
    const ClConcatState& state = l.state<ClConcatState>();
    const Dimension axis = Dimension(volume_axes[state.axis]);
    const ClTensor out = l.out(), part = part_of(l, uint32_t(seam) + 1, out, axis);
    const ClTensor first = axis == dim_w && seam > 0 ? out : part_of(l, 0, out, axis);
    if (seam == 0) place = first[axis];
    const int32_t end = place + part[axis];
    require(seam + 2 == state.parts ? end == out[axis] : end < out[axis], tarn_bad_argument);
    Shape work = out, begin = {0, 0, 0, 0, 0};
    begin[axis] = place;
    work[axis] = seam == 0 ? end : part[axis] + begin.w % 4;

    const uint32_t code = state.activation.code;
    const ClTensor slopes = l.slopes(state.joins_constant ? 1 : 0, out.c, code);
    require(Act(code) != Act::prelu || slopes.plane == 1, tarn_bad_argument);
    pass.bind(work, {first, part, out, slopes, +state.activation.bound,
                     Int16{part.w, first.h, first.d, first.c, first.n, first.pitch, first.plane, part.d, part.c,
                           part.pitch, part.plane, out.d, out.c, out.pitch, out.plane, int32_t(code)},
                     Int8{begin.w, begin.h, begin.d, begin.c, begin.n, work.d, work.c, seam}});
    return end;
}

void passes(ClLayer& l) {
    ClConcatState& state = l.state<ClConcatState>();
    if (l.head.constants.count == 2) state.joins_constant = 1;
    const uint32_t parts = l.head.inputs.count + (state.joins_constant != 0);
    require(parts >= 2 && parts <= most_seams + 1, tarn_bad_argument);
    state.parts = int32_t(parts);
    state.axis = axis_of(l);
    int32_t place = 0;
    for (int32_t seam = 0; seam + 1 < state.parts; ++seam)
        if (const ClPass pass =
                l.pass(state.seams[seam], volume_axes[state.axis] == dim_w ? "concat_axis_w" : "concat_common"))
            place = bind_seam(l, pass, seam, place);
    l.convert_constants();
}

// The kernels know no part whose one item serves all.
void repeat_for_items(Constant& part, int32_t items) {
    const std::vector<std::byte> one = part.bytes;
    for (; part.shape.n < items; ++part.shape.n) part.bytes.insert(part.bytes.end(), one.begin(), one.end());
}

void describe(Finishing& f) {
    const ConcatLayer& p = f.parameters<ConcatLayer>();
    f.state<ClConcatState>().activation = ClActivation::of(p.activation);
    if (p.append_constant) {
        Constant& part = f.constants[0];
        part.layout = TarnLayout::nchw;
        if (p.axis != dim_n && part.shape.n == 1) repeat_for_items(part, f.out().dims[dim_n]);
    }
    store_vector(f, p.append_constant ? 1 : 0, Act(p.activation) == Act::prelu);
}
}

const ClRecord cl_kernel_concat = cl_record<ClConcatState, 0xc2>(passes, describe);
}
