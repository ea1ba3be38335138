// Top k: the largest values along an axis, in falling order. The second output holds their indices,
// the lower of equals first.
#include "ops/frame/opencl/own_tensor.h"
#include "ops/frame/opencl/turns.h"
#include "ops/frame/shape_rules.h"
#include "ops/normalisation/indices.h"
#include "ops/normalisation/normalisation.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Picks the k largest values along an axis by repeated passes of one OpenCL kernel. shape gives
// both outputs the input's dimensions with k in place of the axis. on_opencl binds the arguments
// once and then, at each run, launches the kernel k times, while the marks in taken last from turn
// to turn. There is no CPU or Vulkan kernel, and OpenCL accepts only H as the axis.
struct TopKLayer {
    TarnLayer head;
    uint32_t axis = dim_n;                    // N, C, H, W, D
    int32_t k = 0;
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(TopKLayer) == 72);

int shape(TarnNet* net, uint32_t offset) {
    const TopKLayer& l = *at<TopKLayer>(net, offset);
    if (l.axis >= dimensions) return tarn_bad_argument;
    Dims kept = dims_of(input(net, offset));
    kept[l.axis] = l.k;
    if (const int status = set_five(output(net, offset, 0), kept)) return status;
    return set_five(output(net, offset, 1), kept);
}

#pragma pack(push, 1)
struct ClTopKState : ClOneKernel {
    ClOwnTensor taken;                        // a mark for each element of the input
    uint8_t reserved[128];

    // The marks are visited along with the kernel, so whatever is done to each part of the state
    // reaches both.
    void each_part(auto& visit) { visit(kernel), visit(taken); }
};
#pragma pack(pop)
static_assert(sizeof(ClTopKState) == 316);

void on_opencl(ClLayer& l) {
    // Position of the turn in the bind call below, counted from 0. It moves if an argument is
    // added before it.
    constexpr uint32_t turn_argument = 5;
    const TopKLayer& p = l.parameters<TopKLayer>();
    ClTopKState& state = l.state<ClTopKState>();
    require(p.axis == dim_h, tarn_bad_argument);
    if (l.step == ClLayer::Step::run) {
        // Turns follow one another in rising order: k = 3 launches turns 0, 1 and 2.
        for (int32_t turn = 0; turn < p.k; ++turn) run_turn(l, state.kernel, turn_argument, turn);
    } else if (const ClPass pass = l.pass(state.kernel, "topk")) {
        const ClTensor in = l.in(), out = l.out_like({in.n, in.c, p.k, in.w, in.d});
        // shape does not compare k with the height, so a k beyond the rows available is refused
        // here.
        require(p.k <= in.h, tarn_bad_argument);
        const ClIndices indices = index_output(l, 1, out, in.h);
        const ClTensor taken = own_tensor(l, state.taken, in, l.type);
        const int32_t group = pass.group_for(int64_t{4} * in.h);      // a work item for each row, if it can be
        const Int16 sizes = {in.pitch, in.plane, out.d, out.c, out.pitch, out.plane, indices.pitch, indices.plane,
                             taken.pitch, taken.plane, in.h, indices.is_real, indices.bytes};
        pass.bind({out.n, out.c, out.w, group, out.d}, {in, out, indices, taken, sizes, 0});
    }
    make_memory(l, state.taken);
}
}

const TarnOpTypeDescriptor op_desc_top_k = op_type<TopKLayer, 0x373>(112, with_tensors<{1}, {2}, shape>);
const ClRecord cl_kernel_topk = cl_record<ClTopKState, 0x377>(on_opencl);
const Operator op_top_k = {"TopK", &op_desc_top_k, {}, {&cl_kernel_topk}};

std::vector<Tensor> top_k(NetBuilder& b, Tensor x, int k, Dimension axis, DataType indices) {
    const std::vector<Tensor> both = b.add_layer(op_top_k, {.inputs = {x}, .outputs = 2}, [&](void* layer) {
        TopKLayer& l = *static_cast<TopKLayer*>(layer);
        l.axis = axis, l.k = k;
    });
    // Only the indices get the requested type; the values are returned as they came.
    return {both[0], b.fix(both[1], {.type = indices})};
}
}
