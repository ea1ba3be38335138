// Interleave: joins tensors like a concat, but takes their channels in turn.
#include "ops/frame/byte_finish.h"
#include "ops/frame/byte_map.h"
#include "ops/frame/requantise.h"
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/movement.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct InterleaveLayer {
    TarnLayer head;
    uint32_t axis = dim_c;
    int32_t multipliers[10] = {};             // of 8-bit inputs, and
    int32_t shift = 22;                       // the shift after them
    uint32_t activation = 0;                  // Act
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(InterleaveLayer) == 116 && offsetof(InterleaveLayer, shift) == 76);

int shape(TarnNet* net, uint32_t offset) {
    const uint32_t axis = at<InterleaveLayer>(net, offset)->axis;
    if (axis >= dimensions) return tarn_bad_argument;
    Dims joined = dims_of(input(net, offset));
    for (uint32_t i = 1; i < input_count(net, offset); ++i) joined[axis] += dims_of(input(net, offset, i))[axis];
    return (axis == dim_d ? set_five : set_four)(output(net, offset), joined);
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const InterleaveLayer& l = *at<InterleaveLayer>(net, layer);
    if (l.axis != dim_c || input_count(net, layer) != 2) return tarn_unsupported;
    return move_as<float, uint8_t>(net, layer, {}, [&](const TensorView&, const TensorView& out) {
        const bool bytes = out.type == DataType::u8;
        if (bytes && !is_shift(l.shift)) return tarn_bad_argument;
        for (const int i : {0, 1}) {
            const TensorView from = view(input(net, layer, size_t(i)));
            const TensorView to = out.part(dim_c, i, (out.shape.c + 1 - i) / 2, 2);
            if (from.shape != to.shape) return tarn_bad_argument;
            if (bytes) requantise(from, to, l.multipliers[i], l.shift);
            else copy(from, to);
        }
        return tarn_ok;
    });
}

void finish(Finishing& f) {
    if (!is_quantised(f.out().type)) return;
    InterleaveLayer& l = f.parameters<InterleaveLayer>();
    const std::vector<double> ratios = input_ratios(f, std::size(l.multipliers));
    l.shift = shift_for(ratios);
    for (size_t i = 0; i < ratios.size(); ++i) l.multipliers[i] = multiplier(ratios[i], l.shift);
}
}

const TarnOpTypeDescriptor op_desc_type40 = op_type<InterleaveLayer, 0xf2>(40, with_tensors<one_or_more, {1}, shape>);
const TarnKernelRecord cpu_kernel_type40 = cpu_kernel<KernelState<9>, 0x267>(run);
const Operator op_interleave = {"Interleave", &op_desc_type40, {&cpu_kernel_type40, &cpu_kernel_type40}};

Tensor interleave(NetBuilder& b, const std::vector<Tensor>& inputs) {
    return b.add_layer(op_interleave, {.inputs = inputs, .finish = finish})[0];
}
}
