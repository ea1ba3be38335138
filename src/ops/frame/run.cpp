/*
 * Tests a layer's tensors before a kernel's body walks them: can_walk judges the layout of one
 * tensor, check_tensors the counts, types, data and shapes.
 */
#include "ops/frame/run.h"

namespace ops {
namespace {
bool can_walk(const TensorView& tensor, const Demands& demands) {
    return (tensor.shape.d == 1 || demands.takes_depth) && (tensor.step[dim_w] == 1 || demands.any_steps) &&
           (tensor.has_dense_rows() || !demands.dense_rows);
}
}

int check_tensors(TarnNet* net, uint32_t layer, const Demands& demands) {
    const uint32_t inputs = input_count(net, layer), outputs = output_count(net, layer);
    if (!inputs || !outputs) return tarn_bad_argument;
    const TarnTensor &in = input(net, layer), &out = output(net, layer);
    if (out.type != (demands.output == DataType::none ? in.type : demands.output)) return tarn_unsupported;
    // Inputs first, then outputs: with two inputs, i = 2 is output 0. Outputs after the first may
    // have a type of their own, as none is compared here.
    for (uint32_t i = 0; i < inputs + outputs; ++i) {
        const TensorView each = view(i < inputs ? input(net, layer, i) : output(net, layer, i - inputs));
        if (!each.data) return tarn_no_data;
        if (i < inputs && each.type != in.type && !demands.mixed_inputs) return tarn_unsupported;
        if (!can_walk(each, demands)) return tarn_unsupported;
    }
    return demands.same_shape && shape_of(in) != shape_of(out) ? tarn_bad_argument : tarn_ok;
}
}
