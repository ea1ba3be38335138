// Dequantise: bytes become floats, by their tensor's scale and zero point.
#include "ops/elements/elements.h"
#include "ops/frame/copy.h"
#include "ops/frame/map.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
int cpu_dequantize_run(TarnNet* net, uint32_t, uint32_t layer) {
    // The copy below writes floats whatever the output's record says, so another type must be
    // turned away first.
    if (output(net, layer).type != DataType::f32) return tarn_bad_argument;
    const Demands demands = map_demands(tarn_bad_argument, DataType::f32);
    return move_as<uint8_t>(net, layer, demands, [](const TensorView& in, const TensorView& out) {
        // scale · (x − zero) is split into x · scale + at_zero, whose second part is the same for
        // the whole tensor. With scale 0.5 and zero point 10, at_zero is −5, and the byte 14 gives
        // 7 − 5 = 2. The cast keeps the low eight bits of the zero point.
        const float scale = in.scale, at_zero = -scale * uint8_t(in.zero_point);
        copy_as<uint8_t, float>(in, out, [=](uint8_t x) { return __builtin_fmaf(x, scale, at_zero); });
        return tarn_ok;
    });
}
}

const TarnOpTypeDescriptor op_desc_dequantize = op_type<BareLayer<64>, 0x29>(13, copy_five);
const TarnKernelRecord cpu_kernel_dequantize = cpu_kernel<KernelState<9>, 0x33c>(cpu_dequantize_run);
const Operator op_dequantize = {"Dequantize", &op_desc_dequantize, {&cpu_kernel_dequantize}};

Tensor dequantize(NetBuilder& b, Tensor x) {
    // The output's type is set here, because the kernel refuses one that isn't f32.
    return b.add_layer(op_dequantize, {.inputs = {x}, .format = {.type = DataType::f32}})[0];
}
}
