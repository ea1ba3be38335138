// Flatten: all elements of an item become its channels.
#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/movement.h"
#include "ops/movement/rearrange.h"
#include "ops/operators.h"

namespace ops {
namespace {
using FlattenLayer = BareLayer<69>;

int shape(FlattenLayer&, const Dims& in, TarnTensor& out) {
    return set_shape(out, in.n, extent_product({in.c, in.h, in.w}), 1, 1);
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    return move_as<float, Half, uint8_t>(net, layer, {}, [](const TensorView& in, const TensorView& out) -> int {
        return in.data == out.data ? tarn_unsupported : copy_in_order(in, out);
    });
}
}

const TarnOpTypeDescriptor op_desc_flatten = op_type<FlattenLayer, 0x1e>(8, one_to_one<shape>, tarn_op_return_one);
const TarnKernelRecord cpu_kernel_flatten = cpu_kernel<KernelState<1>, 0xfc>(run);
const Operator op_flatten = {"Flatten", &op_desc_flatten, {&cpu_kernel_flatten, &cpu_kernel_flatten}};

Tensor flatten(NetBuilder& b, Tensor x) { return b.add_layer(op_flatten, {.inputs = {x}, .passes_range = true})[0]; }
}
