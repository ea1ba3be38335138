// Identity: hands its input on.
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/movement.h"
#include "ops/movement/rearrange.h"
#include "ops/operators.h"

namespace ops {
namespace {
// Copies the input to the output with its values unchanged, for five element types and for volumes
// too. No conversion or scaling takes part, and one CPU kernel record fills both of the operator's
// places.
int run(TarnNet* net, uint32_t, uint32_t layer) {
    return move_as<float, Half, uint8_t, uint16_t, int32_t>(net, layer, {.takes_depth = true}, copy_exactly);
}
}

const TarnOpTypeDescriptor op_desc_type14 = op_type<BareLayer<68>, 0x2b>(14, copy_four, tarn_op_return_one);
const TarnKernelRecord cpu_kernel_identity = cpu_kernel<KernelState<9>, 0x71>(run);
const Operator op_identity = {"Identity", &op_desc_type14, {&cpu_kernel_identity, &cpu_kernel_identity}};

Tensor identity(NetBuilder& b, Tensor x) { return b.add_layer(op_identity, {.inputs = {x}, .passes_range = true})[0]; }
}
