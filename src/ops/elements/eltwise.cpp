// Eltwise: combines tensors element by element. A tensor of one sample for each channel counts for the whole plane.
#include <algorithm>
#include <array>
#include <span>

#include "ops/elements/elements.h"
#include "ops/elements/eltwise_layer.h"
#include "ops/frame/activation.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/run.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/operators.h"

namespace ops {
namespace {
int shape(TarnNet* net, uint32_t offset) {
    if (!offset) return tarn_ok;
    const uint32_t inputs = input_count(net, offset);
    const bool with_constant = inputs == 1 &&
                               constant_count(net, offset) > 0;   // one factor, or addend, for each channel
    if ((inputs < 2 && !with_constant) || output_count(net, offset) != 1) return tarn_bad_argument;
    const TarnTensor& first = input(net, offset);
    int32_t largest[dimensions] = {};
    bool any_single = false, same_planes = true;
    for (uint32_t i = 0; i < inputs; ++i) {
        const int32_t (&dims)[dimensions] = input(net, offset, i).dims;
        for (int d = 0; d < dimensions; ++d) largest[d] = std::max<int32_t>(largest[d], dims[d]);
        any_single |= dims[dim_h] == 1 && dims[dim_w] == 1;
        same_planes &= dims[dim_h] == first.dims[dim_h] && dims[dim_w] == first.dims[dim_w];
    }
    const uint32_t operation = at<EltwiseLayer>(net, offset)->operation;
    const bool strict = operation == 1 || operation == 5;
    if (first.dims[dim_n] != largest[dim_n] || first.dims[dim_d] != largest[dim_d] ||
        (strict && !any_single && !same_planes))
        return 4;   // can't be combined
    std::copy_n(largest, dimensions, output(net, offset).dims);
    return tarn_ok;
}

struct Operand {
    ViewOf<float> x;
    int repeat;                       // each channel serves so many of the output's
    bool single;                      // one sample for a channel
};

constexpr uint32_t most_operands = 20;

template <class With> void combine(std::span<const Operand> operands, const ViewOf<float>& out, With&& with) {
    for (int n = 0; n < out.shape.n; ++n)
        for (int c = 0; c < out.shape.c; ++c) {
            float* const to = out.at(n, c);
            for (const Operand& operand : operands) {
                const float* const from = operand.x.at(n, c / operand.repeat);
                const bool is_first = &operand == operands.data();
                if (is_first && operand.single) std::fill_n(to, out.samples(), from[0]);
                else if (is_first) std::copy_n(from, out.samples(), to);
                else if (operand.single)
                    for (int i = 0; i < out.samples(); ++i) to[i] = with(to[i], from[0]);
                else
                    for (int i = 0; i < out.samples(); ++i) to[i] = with(to[i], from[i]);
            }
        }
}
}

using TarnEltwiseState = KernelState<10>;
static_assert(sizeof(TarnEltwiseState) == 40);
constexpr auto cpu_eltwise_init = init_state<TarnEltwiseState, 0x83>;
constexpr auto cpu_eltwise_prepare = prepare_scratch<TarnEltwiseState>;

int cpu_eltwise_run_f32(TarnNet* net, uint32_t offset) {
    const EltwiseLayer& l = *at<EltwiseLayer>(net, offset);
    const Combine operation = l.operation == 3 ? Combine::product : Combine(l.operation);
    if (operation != Combine::product && operation != Combine::sum && operation != Combine::max &&
        operation != Combine::quotient)
        return tarn_unsupported;
    const uint32_t inputs = input_count(net, offset);
    const ViewOf<float> out = view(output(net, offset));
    if (operation == Combine::quotient && inputs != 2) return tarn_unsupported;
    if (inputs > most_operands) return tarn_bad_argument;

    std::array<Operand, most_operands> all;
    size_t count = 0;
    for (uint32_t i = 0; i < inputs; ++i) {
        const ViewOf<float> x = view(input(net, offset, i));
        // Two tensors may differ in channels: each of the smaller's then serves several neighbours.
        const bool may_repeat = inputs == 2 && (operation == Combine::product || operation == Combine::quotient);
        const int repeat = x.shape.c > 0 && out.shape.c % x.shape.c == 0 ? out.shape.c / x.shape.c : 0;
        const bool single = x.samples() == 1 && out.samples() != 1;
        if (x.shape.n != out.shape.n || !repeat || (repeat > 1 && !may_repeat)) return tarn_bad_argument;
        if (!single && (x.shape.h != out.shape.h || x.shape.w != out.shape.w)) return tarn_bad_argument;
        all[count++] = {x, repeat, single};
    }
    if (inputs == 1) {
        const float* const constants = constant_data<float>(net, offset, 0, out.shape.c);
        if (!constants || operation == Combine::max) return tarn_bad_argument;
        const TensorView each = {const_cast<float*>(constants), DataType::f32, {}, {0, 1}};      // the same for every item
        all[count++] = {each, 1, true};
    }

    const std::span<const Operand> operands(all.data(), count);
    switch (operation) {
    case Combine::product: combine(operands, out, [](float a, float b) { return a * b; }); break;
    case Combine::sum: combine(operands, out, [](float a, float b) { return a + b; }); break;
    case Combine::max: combine(operands, out, [](float a, float b) { return std::max(a, b); }); break;
    default:
        // One divisor for a channel: a reciprocal, then products.
        if (operands[1].single) combine(operands, out, [](float a, float b) { return a * (1 / b); });
        else combine(operands, out, [](float a, float b) { return a / b; });
    }
    return activate(net, offset, out, l.activation);
}

int cpu_eltwise_run(TarnNet* net, uint32_t, uint32_t offset) {
    if (const int status = check_floats(net, offset)) return status;
    return cpu_eltwise_run_f32(net, offset);
}

const TarnOpTypeDescriptor op_desc_eltwise = op_type<EltwiseLayer, 0x2e>(15, shape);
const TarnKernelRecord cpu_kernel_eltwise = {
    .record = {RecordKind::kernel, 0x83, sizeof(TarnEltwiseState), cpu_eltwise_init, tarn_kernel_noop},
    .prepare = cpu_eltwise_prepare,
    .unprepare = unprepare_scratch<TarnEltwiseState>,
    .reshape = reshape_within_plan<TarnEltwiseState>,
    .run = cpu_eltwise_run,
    .finish = nullptr,
    .host_reshape = nullptr,
    .scratch = nullptr,
    .place_scratch = nullptr};
const Operator op_eltwise = {
    "Eltwise", &op_desc_eltwise, {&cpu_kernel_eltwise, &cpu_kernel_eltwise},
    {&cl_kernel_eltwise}, {&vk_kernel_eltwise}};

Tensor eltwise(NetBuilder& b, const std::vector<Tensor>& inputs, Combine operation, const EltwiseOptions& o) {
    std::vector<Constant> constants;
    if (!o.constant.empty()) constants.push_back(by_channel(Role::weights, o.constant));
    if (o.act == Act::prelu) constants.push_back(by_channel(Role::like_data, o.slopes));
    return b.add<EltwiseLayer>(op_eltwise, {inputs, constants}, [&](EltwiseLayer& l) {
        l.operation = uint32_t(operation);
        l.activation = uint32_t(o.act);
    });
}
}
