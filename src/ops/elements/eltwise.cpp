// Eltwise: combines tensors element by element. A tensor of one sample for each channel counts for the whole plane.
#include <algorithm>

#include "ops/elements/elements.h"
#include "ops/elements/eltwise_layer.h"
#include "ops/frame/byte_finish.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/frame/weighted.h"
#include "ops/operators.h"

namespace ops {
namespace {
constexpr int cannot_be_combined = 4;         // a status

// A single input needs a constant: one factor, or addend, for each channel.
int shape(TarnNet* net, uint32_t offset) {
    const uint32_t inputs = input_count(net, offset);
    if (inputs == 1 && !constant_count(net, offset)) return tarn_bad_argument;
    const TarnTensor& first = input(net, offset);
    int32_t largest[dimensions] = {};
    bool any_single = false, same_planes = true;
    for (uint32_t i = 0; i < inputs; ++i) {
        const int32_t (&dims)[dimensions] = input(net, offset, i).dims;
        // The output takes the largest extent along each axis, whichever input it comes from.
        // Inputs of 8×1×1 and 4×5×5 (channels, height, width) give 8×5×5, and it's left to the
        // kernels to refuse what they can't spread.
        for (int d = 0; d < dimensions; ++d) largest[d] = std::max<int32_t>(largest[d], dims[d]);
        any_single |= dims[dim_h] == 1 && dims[dim_w] == 1;
        same_planes &= dims[dim_h] == first.dims[dim_h] && dims[dim_w] == first.dims[dim_w];
    }
    const Combine operation = Combine(at<EltwiseLayer>(net, offset)->operation);
    // Only sums and differences are checked for their planes here. A 4×4 plane plus a 2×2 one is
    // refused, while their product passes this function. One input with a 1×1 plane is enough to
    // lift the check.
    const bool strict = operation == Combine::sum || operation == Combine::difference;
    // The first input must already have the largest batch and depth, so later inputs can't enlarge
    // these two. They can enlarge channels, height and width.
    if (first.dims[dim_n] != largest[dim_n] || first.dims[dim_d] != largest[dim_d] ||
        (strict && !any_single && !same_planes))
        return cannot_be_combined;
    std::copy_n(largest, dimensions, output(net, offset).dims);
    return tarn_ok;
}

void finish(Finishing& f) {
    // Multipliers and shift serve quantised data only, so other layers keep their defaults.
    if (!is_quantised(f.out().type)) return;
    EltwiseLayer& l = f.parameters<EltwiseLayer>();
    require_implied_by_range(f, Act(l.activation));
    std::vector<double> factors = input_ratios(f, std::size(l.coefficients));
    // A product needs one factor for all its inputs: the first input's ratio times the scales of
    // the others. With a ratio of 10 and a second scale of 0.1 it is 1. A sum keeps a factor for
    // each input.
    if (Combine(l.operation) == Combine::product) {
        factors.resize(1);
        for (uint32_t i = 1; i < input_count(f.net, f.layer); ++i) factors[0] *= f.in(i).scale;
    }
    // One shift serves all the factors, so it's chosen after the product's factors have been
    // joined and before any multiplier is made from it.
    l.shift = shift_for(factors);
    for (size_t i = 0; i < factors.size(); ++i) l.coefficients[i] = multiplier(factors[i], l.shift);
}
}

const TarnOpTypeDescriptor op_desc_eltwise = op_type<EltwiseLayer, 0x2e>(15, with_tensors<one_or_more, {1}, shape>);
const Operator op_eltwise = {
    "Eltwise", &op_desc_eltwise, {&cpu_kernel_eltwise, &cpu_kernel_eltwise, &cpu_kernel_eltwise_5d},
    {&cl_kernel_eltwise}, {&vk_kernel_eltwise, &vk_kernel_eltwise_quant}};

Tensor eltwise(NetBuilder& b, const std::vector<Tensor>& inputs, Combine operation, const EltwiseOptions& o) {
    require((inputs.size() == 1) == !o.constant.empty(), tarn_bad_argument);  // slopes would be taken for the constant
    std::vector<Constant> constants;
    // The constant must be added before any slopes, since the CPU kernel reads it as constant 0
    // when there is a single input.
    if (!o.constant.empty()) constants.push_back(by_channel(Role::weights, o.constant));
    if (o.act == Act::prelu) constants.push_back(slopes_beside(b.record(inputs.at(0)).type, o.slopes));
    const LayerDescription layer = {.inputs = inputs, .constants = constants, .finish = finish};
    return b.add<EltwiseLayer>(op_eltwise, layer, [&](EltwiseLayer& l) {
        l.operation = uint32_t(operation);
        l.activation = uint32_t(o.act);
    });
}
}
