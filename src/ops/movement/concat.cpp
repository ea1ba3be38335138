// Concat: joins tensors along channels, rows or columns, and at the end a constant when the layer has one to add.
#include <algorithm>

#include "common/check.h"
#include "ops/frame/activation.h"
#include "ops/frame/byte_finish.h"
#include "ops/frame/byte_map.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/requantise.h"
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/frame/weighted.h"
#include "ops/movement/concat_layer.h"
#include "ops/movement/movement.h"
#include "ops/operators.h"

namespace ops {
int joined_axis(TarnNet* net, uint32_t layer) {
    const int32_t axis = at<ConcatLayer>(net, layer)->axis;
    return input_count(net, layer) > 1 && input(net, layer).dims[dim_d] != 1 ? volume_axes[axis] : axis;
}

bool appends_constant(TarnNet* net, uint32_t layer) {
    return input_count(net, layer) == 1 || at<ConcatLayer>(net, layer)->append_constant == 1;
}

namespace {
int shape(TarnNet* net, uint32_t offset) {
    const ConcatLayer& l = *at<ConcatLayer>(net, offset);
    const uint32_t inputs = input_count(net, offset);
    if (l.axis < 0 || l.axis >= dimensions) return tarn_bad_argument;
    const TarnTensor& first = input(net, offset);
    const int slot = joined_axis(net, offset);
    int64_t joined = 0;
    for (uint32_t i = 0; i < inputs; ++i) joined += input(net, offset, i).dims[slot];
    if (appends_constant(net, offset)) {
        const TarnTensor* const added = constant(net, offset, 0);
        if (!added) return tarn_bad_argument;
        joined += added->dims[slot];
    }
    if (joined < 1 || joined > INT32_MAX) return tarn_bad_argument;
    int32_t (&dims)[dimensions] = output(net, offset).dims;
    std::copy_n(first.dims, dimensions, dims);
    dims[slot] = int32_t(joined);
    return tarn_ok;
}

// Stored like a tensor of the net: with the gaps of the first input. One item serves all.
TensorView appended_constant(TarnNet* net, uint32_t offset, int items) {
    TarnTensor added = *constant(net, offset, 0);
    std::memcpy(added.align, input(net, offset).align, sizeof added.align);
    const TensorView stored = stored_view(net, added, input(net, offset).type);
    return stored.shape.n == 1 ? stored.part(dim_n, 0, items, 0) : stored;
}

int run(TarnNet* net, uint32_t, uint32_t offset) {
    const ConcatLayer& l = *at<ConcatLayer>(net, offset);
    if (l.axis < dim_c || l.axis > dim_w) return tarn_unsupported;
    return move_as<float, Half, uint8_t>(net, offset, {}, [&](const TensorView&, const TensorView& out) -> int {
        const Dimension axis = Dimension(l.axis);
        const uint32_t inputs = input_count(net, offset), parts = inputs + appends_constant(net, offset);
        const bool bytes = out.type == DataType::u8;
        if (bytes && parts > inputs) return tarn_unsupported;
        if (bytes && (inputs > most_multipliers || !is_shift(l.shift))) return tarn_bad_argument;

        int place = 0;                // along the axis
        for (uint32_t i = 0; i < parts; ++i) {
            const TensorView from =
                i < inputs ? view(input(net, offset, i)) : appended_constant(net, offset, out.shape.n);
            if (!from.data || from.shape[axis] > out.shape[axis] - place) return tarn_bad_argument;
            const TensorView to = out.part(axis, place, from.shape[axis]);
            if (from.shape != to.shape) return tarn_bad_argument;
            if (bytes) requantise(from, to, l.multipliers[i], l.shift);
            else copy(from, to);
            place += from.shape[axis];
        }
        return bytes ? tarn_ok : activate(net, offset, out, l.activation);
    });
}

void pad_like_input(Finishing& f) {
    Constant& added = f.constants[0];
    TarnTensor padded = f.in();
    write_shape(added.shape, padded.dims);
    std::vector<std::byte> bytes(storage_bytes(padded));
    padded.host = bytes.data();
    copy(added.view(), planar_view(padded));
    added.bytes = std::move(bytes);
}

void finish(Finishing& f) {
    ConcatLayer& l = f.parameters<ConcatLayer>();
    if (l.append_constant && f.backend == Backend::cpu) pad_like_input(f);
    if (!is_quantised(f.out().type)) return;
    require(!l.activation || f.backend == Backend::vulkan, tarn_unsupported);
    const std::vector<double> factors = input_ratios(f, most_multipliers);
    l.shift = shift_for(factors);
    for (size_t i = 0; i < factors.size(); ++i) l.multipliers[i] = multiplier(factors[i], l.shift);
}
}

const TarnOpTypeDescriptor op_desc_concat = op_type<ConcatLayer, 0x1f>(9, with_tensors<one_or_more, {1}, shape>);
const TarnKernelRecord cpu_kernel_concat = cpu_kernel<KernelState<9>, 0x70>(run);
const Operator op_concat = {
    "Concat", &op_desc_concat, {&cpu_kernel_concat, &cpu_kernel_concat}, {&cl_kernel_concat},
    {&vk_kernel_concat, &vk_kernel_concat_quant}};

Tensor concat(NetBuilder& b, const std::vector<Tensor>& inputs, Dimension axis, const ConcatOptions& o) {
    require(inputs.size() > 1 || !o.constant.empty(), tarn_bad_argument);     // slopes would be taken for the constant
    std::vector<Constant> constants;
    if (!o.constant.empty()) {
        require(o.constant.size() == o.constant_shape.elements(), tarn_bad_argument);
        constants.push_back({Role::like_data, o.constant, o.constant_shape});
    }
    if (o.act == Act::prelu) constants.push_back(slopes_beside(b.record(inputs.at(0)).type, o.slopes));
    const LayerDescription layer = {.inputs = inputs, .constants = constants, .finish = finish};
    return b.add<ConcatLayer>(op_concat, layer, [&](ConcatLayer& l) {
        l.axis = inputs.size() > 1 ? axis_number(b.shape(inputs[0]), axis) : axis;      // as joined_axis reads it
        l.activation = uint32_t(o.act);
        l.append_constant = !o.constant.empty();
    });
}
}
